#include "client/session/command_sender.h"

#include "base/clock.h"
#include "client/video/video_requests.h"

namespace quillomar::client {
namespace {

using protocol::PayloadType;
using protocol::VideoOptionsBody;
using transport::ConnectError;
using transport::connect_error::Protocol;

constexpr std::uint16_t kVisibleFpsMilli = 60000;

bool is_pointer_move(const protocol::InputEventPacket& event) {
    const auto* mouse = std::get_if<protocol::MousePayload>(&event.body);
    return mouse && (mouse->action == protocol::PointerAction::Move ||
                     mouse->action == protocol::PointerAction::Hover);
}

bool is_key_repetition(const protocol::InputEventPacket& event) {
    const auto* key = std::get_if<protocol::KeyboardPayload>(&event.body);
    return key && key->action == protocol::KeyEventAction::Down && key->repeated != 0;
}

}  // namespace

OutboundCommand input_command(Bytes payload, std::uint64_t timestamp_us) {
    return {.payload_type = PayloadType::InputEvent,
            .payload = std::move(payload),
            .timestamp_us = timestamp_us,
            .channel = protocol::Channel::Input,
            .stream_id = protocol::Frame::kInputStream};
}

Outcome<ConnectError> send_pending_input(InputPendingWindow& window, const OutboundArbiter& outbound,
                                         Instant now) {
    for (InputPendingWindow::Retransmit& event : window.take_sendable(now)) {
        // If the queue is full, the event is sent later, like one that the network has lost.
        const base::Sent queued = outbound.try_send(
            OutboundLane::Control, input_command(std::move(event.payload), event.timestamp_us));
        if (queued == base::Sent::Closed) return fail(Protocol{"outbound arbiter stopped"});
    }
    return {};
}

OutboundCommand close_command(std::uint16_t code) {
    return {.payload_type = PayloadType::ControlClose,
            .payload = protocol::ControlCloseBody{.code = code, .detail = 0}.encode(),
            .timestamp_us = base::unix_time_us()};
}

Outcome<ConnectError> check_host_verdict(const SessionState& state) {
    switch (state.verdict.load()) {
        case HostVerdict::Accepted: return {};
        case HostVerdict::Refused:
            return fail(Protocol{"host version check refused this host: no input or media"});
        case HostVerdict::Pending: break;
    }
    return fail(Protocol{
        "host version check has not accepted this host yet: no input or media before start_data_plane"});
}

Outcome<ConnectError> SessionCommandSender::send(const SessionCommand& command) const {
    return std::visit([this](const auto& one) { return run(one); }, command);
}

SessionCommandSender::Result SessionCommandSender::run(const session_command::Input& input) const {
    TRY_DO(check_host_verdict(*state_));
    protocol::InputEventPacket event = input.event;
    auto encoded = [&event]() -> std::expected<Bytes, ConnectError> {
        if (auto payload = event.encode()) return *std::move(payload);
        return fail(Protocol{"input event encode failed"});
    };
    if (is_pointer_move(event)) {
        event.event_id = std::max(event.event_id, protocol::InputEventPacket::kLastSequencedId + 1);
        TRY(Bytes payload, encoded());
        return outbound_.send(OutboundLane::Control, input_command(std::move(payload), event.client_time_us));
    }
    // Assigns the id and queues the event under the same lock, so that the order is right if several threads
    // send.
    return state_->input.change([&](InputPendingWindow& window) -> Result {
        const Instant now = base::monotonic_now();
        // Otherwise a key that is held during an interruption, such as Backspace, would be typed many times
        // at once when the host responds again.
        if (is_key_repetition(event) && window.is_stalled(now)) return {};
        event.event_id = window.next_event_id();
        if (window.full()) return fail(Protocol{"outbound queue full"});
        TRY(Bytes payload, encoded());
        window.record(std::move(payload), event.client_time_us, now);
        return send_pending_input(window, outbound_, now);
    });
}

SessionCommandSender::Result SessionCommandSender::run(const session_command::Clipboard& clipboard) const {
    TRY_DO(check_host_verdict(*state_));
    // Long texts are sent in chunks by the I/O loop, which no longer runs after the end of the session.
    const bool ended =
        state_->inbound.read([](const SessionInboundState& inbound) { return inbound.session_ended; });
    if (ended) return fail(Protocol{"session disconnected"});
    return state_->clipboard.send_text(clipboard.text, base::monotonic_now());
}

SessionCommandSender::Result SessionCommandSender::run(const session_command::VideoOptions& command) const {
    TRY_DO(change_video_options(outbound_, state_->video,
                                [&](VideoOptionsBody& options) { options = command.options; }));
    return {};
}

SessionCommandSender::Result SessionCommandSender::run(
    const session_command::SetDisplayResolution& command) const {
    Bytes payload = command.request.encode();
    TRY_DO(outbound_.send(OutboundLane::Control, {.payload_type = PayloadType::ControlSetDisplayResolution,
                                                  .payload = payload,
                                                  .timestamp_us = base::unix_time_us()}));
    state_->sent_resolution.change([&](RetransmittedRequest& request) {
        request.sent(std::move(payload), base::monotonic_now(), command.request.display_request_seq);
    });
    return {};
}

SessionCommandSender::Result SessionCommandSender::run(
    const session_command::CancelFileTransfer& cancel) const {
    return state_->pulls.cancel(cancel.transfer_id);
}

SessionCommandSender::Result SessionCommandSender::run(const session_command::SetVisible& command) const {
    if (state_->video.visible.exchange(command.visible) == command.visible) return {};
    TRY_DO(change_video_options(outbound_, state_->video, [&](VideoOptionsBody& options) {
        const std::uint16_t known = state_->video.visible_fps_milli;
        options.max_fps_milli = !state_->video.visible ? kHiddenFpsMilli
                                : known != 0           ? known
                                                       : kVisibleFpsMilli;
    }));
    return {};
}

SessionCommandSender::Result SessionCommandSender::run(const session_command::Close& close) const {
    if (!state_->closing.stop_requested()) state_->close_code = close.code;  // the first reason is kept
    // A host that has received the message accepts no more input, so pending input is sent first.
    const bool all_arrived =
        state_->input.read([](const InputPendingWindow& window) { return window.empty(); });
    const Result queued =
        all_arrived ? outbound_.send(OutboundLane::Control, close_command(state_->close_code)) : Result();
    state_->closing.request_stop();
    return queued;
}

}  // namespace quillomar::client
