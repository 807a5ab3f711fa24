#pragma once

#include <pulse/pulseaudio.h>

#include <expected>
#include <memory>
#include <optional>
#include <string>

#include "base/clock.h"

namespace quillomar::platform {

/// A connection to the sound server. Not thread-safe. It does its work only while one of the functions below
/// is waiting, including the callbacks of its streams.
class PulseConnection {
 public:
    /// Connects to the server that PULSE_SERVER specifies, or otherwise to the user's own one.
    static std::expected<PulseConnection, std::string> open();

    pa_context* context() const { return context_.get(); }
    bool lost() const { return !PA_CONTEXT_IS_GOOD(pa_context_get_state(context())); }
    std::string last_error() const { return pa_strerror(pa_context_errno(context())); }

    /// Blocks until `done` returns true. Returns false if the deadline passes or the connection is lost.
    template <typename Done>
    bool wait_until(Instant deadline, Done&& done) {
        for (bool late = false; !done(); work(deadline)) {
            if (late || lost()) return false;
            late = base::monotonic_now() >= deadline;
        }
        return true;
    }
    /// Blocks until the server has completed the request. The request's callback stores the results.
    bool finish(pa_operation* operation);

    /// Blocks until there is something to process, and processes it.
    void work(std::optional<Instant> deadline);
    /// Interrupts work() in another thread. Thread-safe.
    void wake() const { pa_mainloop_wakeup(loop_.get()); }

 private:
    PulseConnection() = default;

    struct LoopDeleter {
        void operator()(pa_mainloop* loop) const { pa_mainloop_free(loop); }
    };
    struct ContextDeleter {
        void operator()(pa_context* context) const {
            pa_context_disconnect(context);
            pa_context_unref(context);
        }
    };

    std::unique_ptr<pa_mainloop, LoopDeleter> loop_;
    std::unique_ptr<pa_context, ContextDeleter> context_;
};

struct PulseStreamDeleter {
    void operator()(pa_stream* stream) const;
};
using PulseStream = std::unique_ptr<pa_stream, PulseStreamDeleter>;

/// Flags for low latency. The streams start paused, because an output that starts before it knows the latency
/// remains silent for two seconds.
inline constexpr auto kPulseStreamFlags =
    static_cast<pa_stream_flags_t>(PA_STREAM_ADJUST_LATENCY | PA_STREAM_START_CORKED);
/// Starts a stream that was connected with these flags. Blocks until it runs. Returns false if it fails.
bool start_pulse_stream(PulseConnection& server, pa_stream* stream);

/// The default output device.
struct PulseSink {
    pa_sample_spec format;
    std::string monitor;  ///< name of the source that captures what this device plays
};
std::expected<PulseSink, std::string> default_sink(PulseConnection& server);

}  // namespace quillomar::platform
