#pragma once

#include <atomic>
#include <cstdint>
#include <mutex>
#include <optional>
#include <string>
#include <utility>

namespace quillomar::client {

class OutputTicket;

/// Tracks whether the app is in the foreground, and how many audio outputs are open. Audio is played only in
/// the foreground. Thread-safe.
class AudioLifecycle {
 public:
    /// Returns the instance that all sessions of this process share.
    static AudioLifecycle& instance();

    /// Records that the app has moved to the foreground or background. `transition` is a number that each
    /// reporter counts from 1; reports that arrive out of order are ignored. Returns a note for diagnostics.
    std::string report(bool foreground, std::uint64_t transition, std::uint64_t reporter);
    bool foreground() const { return foreground_; }
    /// Returns the note of the last change to the background.
    std::string note() const;

    /// Must be called before an output is opened. Returns std::nullopt in the background.
    std::optional<OutputTicket> take_ticket();

 private:
    friend class OutputTicket;
    void return_ticket();
    std::string deactivate_locked();

    std::atomic<bool> foreground_ = true;
    mutable std::mutex lifecycle_lock_;
    std::uint64_t reporter_ = 0;
    std::uint64_t last_transition_ = 0;
    std::uint64_t open_outputs_ = 0;
    bool active_ = false;  ///< an output was open since the last deactivation
    std::string note_;
};

/// Counts an audio output as open until it is destroyed.
class OutputTicket {
 public:
    explicit OutputTicket(AudioLifecycle& lifecycle) : lifecycle_(&lifecycle) {}
    OutputTicket(OutputTicket&& other) noexcept : lifecycle_(std::exchange(other.lifecycle_, nullptr)) {}
    ~OutputTicket() {
        if (lifecycle_) lifecycle_->return_ticket();
    }

 private:
    AudioLifecycle* lifecycle_;
};

}  // namespace quillomar::client
