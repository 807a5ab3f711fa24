#pragma once

#include <atomic>
#include <cstdint>
#include <mutex>
#include <optional>
#include <string>
#include <utility>

namespace quillomar::client {

class OutputTicket;

/// Knows whether the app is in the foreground, for only then sound is played, and how many outputs are open.
/// Any thread may call it.
class AudioLifecycle {
 public:
    /// Where the sessions of this process look.
    static AudioLifecycle& of_process();

    /// Each reporter numbers its transitions, from 1; what arrives late is ignored. The answer is a note for
    /// the diagnostics.
    std::string report(bool foreground, std::uint64_t transition, std::uint64_t reporter);
    bool foreground() const { return foreground_; }
    /// The last one on the way to the background.
    std::string note() const;

    /// For an output that opens; nothing in the background.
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

/// Belongs to an open output.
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
