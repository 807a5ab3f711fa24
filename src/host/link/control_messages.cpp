#include "host/link/control_messages.h"

#include <fmt/format.h>

#include "base/build_info.h"
#include "base/clock.h"
#include "protocol/clipboard/clipboard.h"
#include "protocol/control/codec_capabilities.h"

namespace quillomar::host {
namespace {

using protocol::Frame;
using protocol::PayloadType;

constexpr std::uint32_t kHostCapabilities =
    protocol::HostInfoBody::kChunkedClipboard | protocol::HostInfoBody::kRepeatedFileRequests;

/// Codecs that controllers can choose automatically. H.265 is missing, because its encoder runs in software
/// and takes several times as long as the others. Controllers can still request it explicitly.
protocol::CodecCapabilities announced_codecs() {
    protocol::CodecCapabilities codecs;
    for (VideoCodec codec : {VideoCodec::Vp9, VideoCodec::Vp8, VideoCodec::H264})
        codecs.mask |= 1 << static_cast<int>(codec);
    return codecs;
}

Frame control_frame(PayloadType type, Bytes payload, std::uint64_t time_us = 0) {
    Frame frame;
    frame.payload_type = type;
    frame.timestamp_us = time_us;
    frame.payload = std::move(payload);
    return frame;
}

Outcome<std::string> send(SessionLink& link, std::string_view what, Frame frame) {
    return link.send_frame(frame, what);
}

}  // namespace

Outcome<std::string> send_pong(SessionLink& link, ByteView ping, std::string_view label) {
    return send(link, fmt::format("{} pong", label), control_frame(PayloadType::ControlPing, to_bytes(ping)));
}

void send_host_info(SessionLink& link, std::string_view label) {
    const auto version = protocol::HostVersion::parse(base::kVersion);
    if (!version) {
        fmt::print(stderr,
                   "[session] {} ControlHostInfoRequest: this build cannot describe itself; not answering\n",
                   label);
        return;
    }
    const protocol::HostInfoBody info{
        .version = *version, .platform = protocol::HostPlatform::Linux, .capabilities = kHostCapabilities};
    const auto sent = send(link, fmt::format("{} ControlHostInfo", label),
                           control_frame(PayloadType::ControlHostInfo, info.encode()));
    if (!sent) fmt::print(stderr, "[session] {}\n", sent.error());
}

Outcome<std::string> send_display_capability_ack(SessionLink& link, const protocol::HintBody& hint,
                                                 codec::Size applied, protocol::AckResult result,
                                                 const protocol::DisplayRect& display,
                                                 std::string_view label) {
    const protocol::AckBody ack{.hint_id = hint.hint_id,
                                .width = applied.width,
                                .height = applied.height,
                                .physical_width = hint.physical_width,
                                .physical_height = hint.physical_height,
                                .dpi_scale_x1000 = hint.dpi_scale_x1000,
                                .refresh_hz = hint.refresh_hz,
                                .result_code = result,
                                .rect = display};
    return send(link, fmt::format("{} ack", label),
                control_frame(PayloadType::DisplayCapabilityAck, ack.encode()));
}

Outcome<std::string> send_display_size_changed(SessionLink& link, std::uint32_t change_id, codec::Size size,
                                               protocol::DisplaySizeReason reason, bool new_capture,
                                               std::string_view label) {
    constexpr std::uint16_t kNewCapture = 3, kSameCapture = 5;
    const protocol::DisplaySizeChangedBody change{.change_id = change_id,
                                                  .width = size.width,
                                                  .height = size.height,
                                                  .reason = reason,
                                                  .change_extra = new_capture ? kNewCapture : kSameCapture,
                                                  .time_us = base::unix_time_us()};
    const std::string what = fmt::format("{} display-size-changed", label);
    auto body = change.encode();
    if (!body) return fail(fmt::format("encode {}: {}", what, base::debug(body.error())));
    return send(link, what, control_frame(PayloadType::DisplaySizeChanged, *std::move(body)));
}

Outcome<std::string> send_supported_resolutions(SessionLink& link,
                                                const protocol::SupportedResolutionsBody& resolutions,
                                                std::string_view label) {
    const std::string what = fmt::format("{} supported-resolutions", label);
    auto body = resolutions.encode();
    if (!body) return fail(fmt::format("encode {}: {}", what, base::debug(body.error())));
    return send(link, what, control_frame(PayloadType::ControlSupportedResolutions, *std::move(body)));
}

Outcome<std::string> send_test_delay_probe(SessionLink& link, const protocol::TestDelayBody& probe) {
    Frame frame = control_frame(PayloadType::ControlTestDelay, probe.encode(), probe.probe_sent_us);
    frame.extensions = {{protocol::CodecCapabilities::kExtension, announced_codecs().encode()}};
    return send(link, "test-delay probe", std::move(frame));
}

Outcome<std::string> send_cursor_position(SessionLink& link, protocol::CursorPosition position,
                                          std::uint64_t time_us) {
    return send(link, "cursor position",
                control_frame(PayloadType::ControlCursorPosition, position.encode(), time_us));
}

Outcome<std::string> send_cursor_shape_chunk(SessionLink& link, const protocol::CursorShapeChunk& chunk,
                                             std::uint64_t time_us) {
    auto body = chunk.encode();
    if (!body) return fail("encode cursor chunk: " + base::debug(body.error()));
    return send(link, "cursor chunk",
                control_frame(PayloadType::ControlCursorShapeChunk, *std::move(body), time_us));
}

Outcome<std::string> send_clipboard_frame(SessionLink& link, Bytes body) {
    return send(link, "clipboard frame",
                control_frame(PayloadType::ClipboardText, std::move(body), base::unix_time_us()));
}

Outcome<std::string> send_clipboard_too_large(SessionLink& link, std::size_t length) {
    Frame frame = control_frame(PayloadType::ClipboardText, protocol::announce_too_large_text(length),
                                base::unix_time_us());
    TRY_DO(link.send_frame(frame, "clipboard limit"));
    // The controller doesn't acknowledge it, and drops copies that it has received already.
    const int copies = link.listener.reliable_ordered() ? 0 : 2;
    for (int copy = 0; copy < copies; ++copy) (void)link.listener.send_frame(frame, link.peer);
    return {};
}

void send_goodbye(SessionLink& link, std::uint16_t code) {
    constexpr int kCopies = 3;  // copies can get lost, and nothing is sent again
    const protocol::ControlCloseBody close{code, 0};
    for (int copy = 0; copy < kCopies; ++copy) {
        (void)send(link, "goodbye", control_frame(PayloadType::ControlClose, close.encode()));
    }
}

void send_capture_unavailable(SessionLink& link, protocol::CaptureUnavailableKind kind) {
    const protocol::ControlCloseBody close{.code = protocol::ControlCloseBody::kHostScreenUnavailable,
                                           .detail = static_cast<std::uint16_t>(kind)};
    Frame frame = control_frame(PayloadType::ControlClose, close.encode());
    const std::string_view name = protocol::capture_unavailable_name(kind);
    auto log_failure = [&](std::string_view step, const std::string& error) {
        fmt::print(stderr,
                   "[capture] could not tell controller the screen is unavailable (kind={}): {}: {}\n", name,
                   step, error);
    };
    if (auto sealed = link.seal(frame); !sealed) return log_failure("encrypt", base::debug(sealed.error()));
    if (auto sent = link.listener.send_frame(frame, link.peer); !sent) {
        return log_failure("send", base::debug(sent.error()));
    }
    link.resend_last_message(frame);
    fmt::print(stderr, "[capture] told controller the screen is unavailable (kind={})\n", name);
}

}  // namespace quillomar::host
