#include "host/input/input_routing.h"

#include <algorithm>
#include <utility>

#include "host/input/input_injection.h"
#include "host/input/input_trace.h"
#include "protocol/input/input_ack.h"

namespace quillomar::host {
namespace {

using protocol::AckStatus;
using protocol::InputEventPacket;
using protocol::PayloadType;

bool is_sequenced(const InputEventPacket& event) {
    return event.event_id != 0 && event.event_id <= InputEventPacket::kLastSequencedId;
}

}  // namespace

StreamStep InputRouting::route(SessionLink& link, protocol::Frame& frame, Instant now) {
    trace_input("received input-channel frame payload={} packet_seq={} bytes={}",
                debug_enum_name(frame.payload_type), frame.seq, frame.payload.size());
    if (frame.payload_type != PayloadType::InputEvent) return {};
    if (!link.open(frame, "    [stream-input] ignoring undecryptable InputEvent")) return {};
    auto event = InputEventPacket::decode(frame.payload);
    if (!event) {
        trace_input("parse InputEvent packet_seq={} FAIL {}", frame.seq, base::debug(event.error()));
        const auto name = [](const auto& error) { return error.debug_name; };
        return fail("parse input: " + std::string(std::visit(name, event.error())));
    }
    if (!is_sequenced(*event)) {
        inject_unsequenced(*event, frame.seq);
        return {};
    }
    inject_due(sequencer_.take(*std::move(event), now));
    TRY_DO(acknowledge(link));
    return {};
}

void InputRouting::inject_unsequenced(const InputEventPacket& event, std::uint64_t frame_seq) {
    const auto* mouse = std::get_if<protocol::MousePayload>(&event.body);
    if (mouse && mouse->action == protocol::PointerAction::Move) {
        // One that a newer one has overtaken would move the pointer back.
        if (frame_seq < last_move_) return;
        last_move_ = frame_seq;
    }
    (void)inject_input_event(event, backend_, false);
}

void InputRouting::inject_due(const InputSequencer::Due& due) {
    if (due.some_lost) all_injected_ = false;
    for (const InputEventPacket& event : due.events) {
        if (!inject_input_event(event, backend_, true)) all_injected_ = false;
    }
}

/// Covers all events from the first one on, so that a lost acknowledgement does no harm.
Outcome<std::string> InputRouting::acknowledge(SessionLink& link) const {
    if (sequencer_.last_id() == 0) return {};
    const protocol::InputAck ack{.status = all_injected_ ? AckStatus::OsInjectOk : AckStatus::OsInjectFail,
                                 .first_event_id = 1,
                                 .last_event_id = sequencer_.last_id()};
    protocol::Frame frame;
    frame.channel = protocol::Channel::Input;
    frame.stream_id = protocol::Frame::kInputStream;
    frame.payload_type = PayloadType::InputAck;
    frame.payload = ack.encode().value();
    return link.send_frame(frame, "input ack");
}

void InputRouting::restart() {
    backend_.release_input();
    sequencer_ = {};
    all_injected_ = true;
    last_move_ = 0;
}

}  // namespace quillomar::host
