#pragma once

#include <pulse/pulseaudio.h>

#include <expected>
#include <memory>
#include <optional>
#include <string>

#include "base/clock.h"

namespace quillomar::platform {

/// A connection to the sound server. Belongs to one thread at a time, and does its work, the callbacks of its
/// streams too, while that thread waits.
class PulseConnection {
 public:
    /// To the server that PULSE_SERVER names, else to the person's own. The error says why there is none.
    static std::expected<PulseConnection, std::string> open();

    pa_context* context() const { return context_.get(); }
    bool lost() const { return !PA_CONTEXT_IS_GOOD(pa_context_get_state(context())); }
    std::string last_error() const { return pa_strerror(pa_context_errno(context())); }

    /// Waits until `done` answers true; false when the deadline passes or the server goes away.
    template <typename Done>
    bool wait_until(Instant deadline, Done&& done) {
        for (bool late = false; !done(); work(deadline)) {
            if (late || lost()) return false;
            late = base::monotonic_now() >= deadline;
        }
        return true;
    }
    /// The same for a question to the server, which fills in its answer meanwhile.
    bool finish(pa_operation* question);

    /// Waits until the server says something, and takes it in.
    void work(std::optional<Instant> deadline);
    /// Ends the work() of another thread.
    void wake() const { pa_mainloop_wakeup(loop_.get()); }

 private:
    PulseConnection() = default;

    struct LoopFreed {
        void operator()(pa_mainloop* loop) const { pa_mainloop_free(loop); }
    };
    struct ContextClosed {
        void operator()(pa_context* context) const {
            pa_context_disconnect(context);
            pa_context_unref(context);
        }
    };

    std::unique_ptr<pa_mainloop, LoopFreed> loop_;
    std::unique_ptr<pa_context, ContextClosed> context_;
};

struct PulseStreamClosed {
    void operator()(pa_stream* stream) const;
};
using PulseStream = std::unique_ptr<pa_stream, PulseStreamClosed>;

/// For streams that want to be quick. They begin corked, because an output that wakes up before it knows the
/// latency stays silent for two seconds.
inline constexpr auto kPulseStreamFlags =
    static_cast<pa_stream_flags_t>(PA_STREAM_ADJUST_LATENCY | PA_STREAM_START_CORKED);
/// Waits until a stream that was connected with these flags runs; false when it doesn't.
bool start_pulse_stream(PulseConnection& server, pa_stream* stream);

/// What the default output is.
struct PulseSink {
    pa_sample_spec format;
    std::string monitor;  ///< the source that hears what it plays
};
std::expected<PulseSink, std::string> default_sink(PulseConnection& server);

}  // namespace quillomar::platform
