#include "client/session/control_messages.h"

#include <algorithm>
#include <utility>

#include "client/session/command_sender.h"
#include "protocol/control/test_delay.h"
#include "protocol/input/input_ack.h"
#include "transport/connection_diagnostics.h"

namespace quillomar::client {
namespace {

using protocol::PayloadType;
using transport::ConnectError;
using transport::diagnostic_event;

constexpr std::string_view kKeepalive = "quillomar-uplink-keepalive-v1";
constexpr Duration kMaxEchoDelay = 5s;

}  // namespace

void ControlMessages::on_frame(const protocol::Frame& frame, Instant now) {
    const ByteView payload = frame.payload;
    auto update_inbound = [this](auto&& change) {
        state_->inbound.change(change);
        state_->notify_updates();
    };
    switch (frame.payload_type) {
        case PayloadType::ControlPing: return on_ping(payload, now);
        case PayloadType::ClipboardText:
            state_->clipboard.on_payload(payload, now);
            if (state_->clipboard.has_updates()) state_->notify_updates();
            return;
        case PayloadType::ControlClose: return on_close(payload);
        case PayloadType::DisplayCapabilityAck: return on_display_ack(payload);
        case PayloadType::ControlCursorPosition: return cursor_.on_position(payload);
        case PayloadType::ControlCursorShape: return cursor_.on_shape(payload);
        case PayloadType::ControlCursorShapeChunk: return cursor_.on_shape_chunk(payload);
        case PayloadType::ControlTestDelay: return on_test_delay(frame);
        case PayloadType::InputAck: return on_input_ack(payload, now);
        case PayloadType::DisplaySizeChanged:
            if (auto body = protocol::DisplaySizeChangedBody::decode(payload)) {
                update_inbound([&](SessionInboundState& state) { state.display_size_changed = *body; });
            }
            return;
        case PayloadType::ControlSupportedResolutions:
            if (auto body = protocol::SupportedResolutionsBody::decode(payload)) {
                const std::uint16_t answered = body->pixels ? body->pixels->display_request_seq : 0;
                state_->sent_resolution.change(
                    [&](RetransmittedRequest& request) { request.answered(answered); });
                update_inbound([&](SessionInboundState& state) { state.supported_resolutions = *body; });
            }
            return;
        case PayloadType::ControlHostInfo: {
            const auto body = protocol::HostInfoBody::decode(payload);
            if (body) {
                state_->clipboard.on_host_capabilities(body->capabilities);
                state_->files->on_host_capabilities(body->capabilities);
            }
            const HostInfoReply reply{body ? std::optional(*body) : std::nullopt};
            return state_->inbound.change([&](SessionInboundState& state) {
                if (!state.host_info) state.host_info = reply;
            });
        }
        default: return;
    }
}

void ControlMessages::on_ping(ByteView payload, Instant now) {
    const Duration since_keepalive = now - last_keepalive_at_;
    // Hosts answer several times. Only the first answer counts.
    if (text_of(payload) == kKeepalive && std::exchange(echo_awaited_, false) &&
        since_keepalive <= kMaxEchoDelay) {
        record_round_trip(since_keepalive);
    }
    state_->inbound.change([&](SessionInboundState& state) { state.last_ping_payload = to_bytes(payload); });
}

void ControlMessages::on_close(ByteView payload) {
    const auto body = protocol::ControlCloseBody::decode(payload);
    const std::uint16_t code = body.code.value_or(0);
    diagnostic_event("[09]", "session_remote_close",
                     {{"code", std::to_string(code)}, {"detail", std::to_string(body.detail.value_or(0))}});
    LinkLossReason reason = link_loss::RemoteClosed{code};
    if (code == protocol::ControlCloseBody::kHostScreenUnavailable) {
        reason = link_loss::HostScreenUnavailable{body.capture_unavailable_kind()};
    }
    state_->end(std::move(reason));
}

void ControlMessages::on_display_ack(ByteView payload) {
    auto ack = protocol::AckBody::decode(payload);
    if (!ack || ack->result_code > protocol::AckResult::AcceptedCaptureScaleOnly) return;
    display_ = protocol::display_negotiation_from_ack(*ack);
    state_->inbound.change([&](SessionInboundState& state) { state.display_ack = *ack; });
}

void ControlMessages::on_test_delay(const protocol::Frame& frame) {
    const auto extension =
        std::find_if(frame.extensions.begin(), frame.extensions.end(), [](const protocol::Extension& one) {
            return one.number() == protocol::CodecCapabilities::kExtension;
        });
    if (extension != frame.extensions.end()) {
        if (auto codecs = protocol::CodecCapabilities::decode(extension->value)) {
            state_->video.host_codecs.set(*codecs);
        }
    }
    auto probe = protocol::TestDelayBody::decode(frame.payload);
    if (!probe || probe->is_reply()) return;
    auto sent = outbound_.send(OutboundLane::Control,
                               {.payload_type = PayloadType::ControlTestDelay,
                                .payload = probe->reply_with_loss(loss_permille_since_last_report()).encode(),
                                .timestamp_us = frame.timestamp_us});
    if (!sent) diagnostic_event("[09]", "control_frame_drop", {{"error", transport::message(sent.error())}});
}

/// Returns the share of video chunks that got lost and had to be requested again, in thousandths.
std::uint32_t ControlMessages::loss_permille_since_last_report() {
    const VideoCounts& counts = counters_.counts;
    const std::uint64_t lost = counts.lost_chunks() - std::min(counts.lost_chunks(), reported_lost_chunks_);
    const std::uint64_t received = counts.packets_received - reported_packets_received_;
    reported_lost_chunks_ += lost;
    reported_packets_received_ = counts.packets_received;
    return lost == 0 ? 0 : static_cast<std::uint32_t>(lost * 1000 / (lost + received));
}

void ControlMessages::on_input_ack(ByteView payload, Instant now) {
    auto ack = protocol::InputAck::decode(payload);
    if (!ack) return;
    const auto round_trip = state_->input.change([&](InputPendingWindow& window) {
        const auto measured = window.ack_cumulative(ack->last_event_id, now);
        (void)send_pending_input(window, outbound_, now);
        return measured;
    });
    if (round_trip) record_round_trip(*round_trip);
    if (std::exchange(last_ack_status_, ack->status) == ack->status) return;
    if (ack->status != protocol::AckStatus::OsInjectOk) {
        diagnostic_event(
            "[09]", "input_ack_non_ok",
            {{"status", base::debug(ack->status)}, {"last_event_id", std::to_string(ack->last_event_id)}});
    }
}

void ControlMessages::record_round_trip(Duration round_trip) {
    counters_.counts.round_trip = round_trip;
    smoothed_round_trip_ = smoothed_round_trip_ ? (7 * *smoothed_round_trip_ + round_trip) / 8 : round_trip;
}

Outcome<ConnectError> ControlMessages::send_uplink_keepalive(std::string_view reason, Instant now) {
    const ByteView payload = bytes_of(kKeepalive);
    TRY_DO(outbound_.send(OutboundLane::Control, {.payload_type = PayloadType::ControlPing,
                                                  .payload = to_bytes(payload),
                                                  .timestamp_us = base::unix_time_us()}));
    last_keepalive_at_ = now;
    echo_awaited_ = true;
    ++counters_.counts.keepalives_sent;
    diagnostic_event("[09]", "uplink_keepalive_sent", {{"reason", std::string(reason)}});
    return {};
}

}  // namespace quillomar::client
