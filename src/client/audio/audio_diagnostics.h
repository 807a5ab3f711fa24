#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <mutex>
#include <string>

#include "base/debug_form.h"

namespace quillomar::client {

enum class AudioState : std::uint8_t {
    NotStarted = 0,
    Playing = 1,
    Interrupted = 2,
    Disabled = 3,
    Paused = 4,
    Closed = 5
};

/// Counters for the audio of a session.
enum class AudioCount : std::uint8_t {
    PacketsReceived,
    PacketsAccepted,
    PacketsQueueFull,
    PacketsDecoded,
    DecodeErrors,
    SamplesOverflowed,  ///< samples dropped because the buffer was full
    SamplesClamped,
    FramesPlayed,  ///< one frame contains one sample per channel
    Underruns,
    RenderCallbacks,
    StreamErrors,
    OpenAttempts,
    Reopens,
    End,  ///< not a counter; must remain the last value
};
constexpr auto kAudioCounts = static_cast<std::size_t>(AudioCount::End);

/// The state of a session's audio, for the user interface.
struct AudioStatus {
    AudioState state = AudioState::NotStarted;
    std::string text;    ///< error message or explanation
    std::string output;  ///< native format of the output device
    std::uint32_t sample_rate = 0;
    std::uint32_t channels = 0;
    std::array<std::uint64_t, kAudioCounts> counts{};

    std::uint64_t count(AudioCount what) const { return counts[static_cast<std::size_t>(what)]; }
};

/// Collects information about a session's audio from the threads involved. Thread-safe.
class AudioDiagnostics {
 public:
    void count(AudioCount what, std::uint64_t more = 1) {
        counts_[static_cast<std::size_t>(what)].fetch_add(more, std::memory_order_relaxed);
    }
    std::uint64_t total(AudioCount what) const { return counts_[static_cast<std::size_t>(what)]; }

    void set_state(AudioState state, std::string text);
    void set_output(std::string output);
    void set_format(std::uint32_t sample_rate, std::uint32_t channels);
    /// Doesn't block, because it is called on the sound system's thread. The message is lost if the lock is
    /// taken.
    void record_stream_error(const std::string& error);

    AudioStatus snapshot() const;

 private:
    std::array<std::atomic<std::uint64_t>, kAudioCounts> counts_{};
    mutable std::mutex status_lock_;
    AudioStatus status_;  ///< without the counters
};

}  // namespace quillomar::client
