#include "host/video/native_resolution.h"

#include <fmt/format.h>

#include "host/link/control_messages.h"

namespace quillomar::host {
namespace {

/// Logs a failure, which doesn't affect the session.
void log_failure(std::string_view what, const Outcome<std::string>& sent) {
    if (!sent) fmt::print(stderr, "    [native-resolution] {}: {}\n", what, sent.error());
}

}  // namespace

NativeResolution::NativeResolution(SessionLink& link, SessionVideo& video, VideoOptions& options,
                                   std::shared_ptr<DisplayModeSwitch> modes)
    : link_(link), video_(video), options_(options), modes_(std::move(modes)) {
    send_first_resolutions();
}

void NativeResolution::restart(Instant) {
    done_.reset();
    send_first_resolutions();
}

void NativeResolution::send_first_resolutions() {
    log_failure("initial supported-resolutions unavailable",
                send_supported_resolutions(0, 0, "session-start"));
}

void NativeResolution::on_set_display_resolution(ByteView payload, Instant now) {
    const auto request = Request::decode(payload);
    if (!request) {
        fmt::print(stderr, "    [native-resolution] ignoring bad set-display-resolution: {}\n",
                   base::debug(request.error()));
    } else if (request->display_request_seq != 0 && done_ == *request) {
        log_failure("supported-resolutions repeat failed",
                    send_supported_resolutions(request->display_index, request->display_request_seq,
                                               "repeated-native-resolution"));
    } else if (const auto due = requests_.request(now, *request)) {
        apply(*due, "immediate", now);
    } else {
        fmt::print(
            stderr,
            "    [native-resolution] modeset coalesced during {}ms cooldown display_index={} target={}x{} "
            "reset={} coalesced_total={}\n",
            requests_.min_interval() / 1ms, request->display_index, request->width, request->height,
            request->reset(), requests_.coalesced());
    }
}

StreamStep NativeResolution::housekeeping(Instant now) {
    if (const auto due = requests_.poll(now)) apply(*due, "coalesced", now);
    if (options_.area_reports() != area_reports_) {
        // Controllers ignore modes with an older number than that of the last answer.
        const Request last = done_.value_or(Request());
        log_failure(
            "supported-resolutions refresh failed",
            send_supported_resolutions(last.display_index, last.display_request_seq, "display-changed"));
    }
    return {};
}

void NativeResolution::apply(const Request& request, std::string_view source, Instant now) {
    const auto applied = displays_.apply(*video_.source.backend, request);
    done_ = request;
    if (!applied) {
        fmt::print(
            stderr,
            "    [native-resolution] display_index={} dims={}x{} prefer_hidpi={} failed source={}: {}\n",
            request.display_index, request.width, request.height, request.prefer_hidpi(), source,
            applied.error());
        log_failure("supported-resolutions refresh after refusal failed",
                    send_supported_resolutions(request.display_index, request.display_request_seq,
                                               "post-native-resolution-refusal"));
        return;
    }
    const codec::Size encode = options_.show_whole_display(now);
    fmt::print(stderr,
               "    [native-resolution] OS display switch applied source={} display_index={} target={}x{} "
               "applied_capture={}x{} encode={}x{} reset={} prefer_hidpi={}\n",
               source, request.display_index, request.width, request.height, applied->width, applied->height,
               encode.width, encode.height, request.reset(), request.prefer_hidpi());
    log_failure("supported-resolutions refresh failed",
                send_supported_resolutions(request.display_index, request.display_request_seq,
                                           "post-native-resolution-change"));
}

Outcome<std::string> NativeResolution::send_supported_resolutions(std::uint8_t display_index,
                                                                  std::uint16_t request,
                                                                  std::string_view label) {
    area_reports_ = options_.area_reports();
    TRY(const auto resolutions,
        modes_->supported_resolutions(*video_.source.backend, display_index, request));
    return host::send_supported_resolutions(link_, resolutions, label);
}

}  // namespace quillomar::host
