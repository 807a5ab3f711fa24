#include "platform/linux/pulse_connection.h"

#include <algorithm>

#include "base/result.h"

namespace quillomar::platform {
namespace {

constexpr Duration kAnswerTimeout = 3s;

}  // namespace

std::expected<PulseConnection, std::string> PulseConnection::open() {
    PulseConnection server;
    server.loop_.reset(pa_mainloop_new());
    // This fails if the process has no free file descriptors.
    if (!server.loop_) return fail("no event loop for the sound server");
    server.context_.reset(pa_context_new(pa_mainloop_get_api(server.loop_.get()), "Quillomar"));
    if (pa_context_connect(server.context(), nullptr, PA_CONTEXT_NOAUTOSPAWN, nullptr) < 0) {
        return fail(server.last_error());
    }
    const auto ready = [&] { return pa_context_get_state(server.context()) == PA_CONTEXT_READY; };
    if (server.wait_until(base::monotonic_now() + kAnswerTimeout, ready)) return server;
    return fail(server.lost() ? server.last_error() : std::string(pa_strerror(PA_ERR_TIMEOUT)));
}

void PulseConnection::work(std::optional<Instant> deadline) {
    const Duration left = deadline ? std::clamp<Duration>(*deadline - base::monotonic_now(), 0s, 1min) : 1min;
    if (pa_mainloop_prepare(loop_.get(), static_cast<int>(left / 1us)) >= 0 &&
        pa_mainloop_poll(loop_.get()) >= 0) {
        pa_mainloop_dispatch(loop_.get());
    }
}

bool PulseConnection::finish(pa_operation* operation) {
    if (!operation) return false;
    const bool answered = wait_until(base::monotonic_now() + kAnswerTimeout, [&] {
        return pa_operation_get_state(operation) != PA_OPERATION_RUNNING;
    });
    pa_operation_cancel(operation);
    pa_operation_unref(operation);
    return answered;
}

void PulseStreamDeleter::operator()(pa_stream* stream) const {
    pa_stream_set_read_callback(stream, nullptr, nullptr);
    pa_stream_set_write_callback(stream, nullptr, nullptr);
    pa_stream_disconnect(stream);
    pa_stream_unref(stream);
}

bool start_pulse_stream(PulseConnection& server, pa_stream* stream) {
    server.wait_until(base::monotonic_now() + kAnswerTimeout,
                      [&] { return pa_stream_get_state(stream) != PA_STREAM_CREATING; });
    return pa_stream_get_state(stream) == PA_STREAM_READY &&
           server.finish(pa_stream_cork(stream, 0, nullptr, nullptr));
}

std::expected<PulseSink, std::string> default_sink(PulseConnection& server) {
    std::optional<PulseSink> found;
    const auto take = [](pa_context*, const pa_sink_info* sink, int, void* answer) {
        if (!sink) return;
        *static_cast<std::optional<PulseSink>*>(answer) = {
            .format = sink->sample_spec,
            .monitor = sink->monitor_source_name ? sink->monitor_source_name : ""};
    };
    if (!server.finish(pa_context_get_sink_info_by_name(server.context(), "@DEFAULT_SINK@", take, &found)) ||
        !found) {
        return fail("no default output device");
    }
    return *found;
}

}  // namespace quillomar::platform
