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

// Controllers answer a probe every second, but on a bad network, several answers in a row can get lost. A
// held key repeats itself on the host, so a Delete key must be released soon. Buttons are held longer,
// because users who are dragging something would drop it.
constexpr Duration kMaxSilenceWithKeys = 3s;
constexpr Duration kMaxSilenceWithButtons = 5s;

// On Wayland, programs repeat the key that was pressed last until it is released. Most controllers repeat it,
// too, as long as the user holds it. Such a key can be released sooner, because the next repetition presses
// it again.
constexpr Duration kMaxSilenceWhileRepeating = 700ms;
constexpr Duration kMaxSilenceBeforeRepeating = 1500ms;  // the first repetition takes up to a second

bool is_modifier(const protocol::KeyboardPayload& key) {
    return key.hid_usage >= 0xE0 && key.hid_usage <= 0xE7;
}

bool is_sequenced(const InputEventPacket& event) {
    return event.event_id != 0 && event.event_id <= InputEventPacket::kLastSequencedId;
}

}  // namespace

StreamStep InputRouting::receive(const protocol::Frame& frame, Instant now) {
    trace_input("received input-channel frame payload={} packet_seq={} bytes={}",
                enumerator_name(frame.payload_type), frame.seq, frame.payload.size());
    if (injection_->is_overloaded()) return {};  // not acknowledged, so the controller sends it again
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
    InputSequencer::Due due = sequencer_.add(*std::move(event), now);
    some_lost_ |= due.some_lost;
    for (InputEventPacket& next : due.events) {
        remember_key(next);
        injection_->inject({std::move(next), true});
    }
    // The event was probably repeated, because the acknowledgement was lost.
    if (due.events.empty()) TRY_DO(acknowledge());
    return {};
}

void InputRouting::inject_unsequenced(const InputEventPacket& event, std::uint64_t frame_seq) {
    const auto* mouse = std::get_if<protocol::MousePayload>(&event.body);
    if (mouse && mouse->action == protocol::PointerAction::Move) {
        // A movement that arrives after a newer one would move the pointer back.
        if (frame_seq < last_move_) return;
        last_move_ = frame_seq;
    }
    injection_->inject({event, false});
}

void InputRouting::remember_key(const InputEventPacket& event) {
    const auto* key = std::get_if<protocol::KeyboardPayload>(&event.body);
    if (!key || is_modifier(*key) || !backend_.programs_repeat_keys()) return;
    if (key->action == protocol::KeyEventAction::Down) {
        last_key_ = *key;
        controller_repeats_keys_ |= key->repeated != 0;
    } else if (last_key_ && last_key_->hid_usage == key->hid_usage) {
        last_key_.reset();
    }
}

StreamStep InputRouting::housekeeping(Instant now) {
    if (injection_->progress().last_id != acknowledged_) TRY_DO(acknowledge());
    release_if_silent(now - link_.last_authenticated);
    return {};
}

/// Acknowledges all events from the first one on, so that it doesn't matter if an acknowledgement gets lost.
Outcome<std::string> InputRouting::acknowledge() {
    const InjectionThread::Progress progress = injection_->progress();
    if (progress.last_id == 0) return {};
    acknowledged_ = progress.last_id;
    const bool all_succeeded = progress.all_succeeded && !some_lost_;
    const protocol::InputAck ack{.status = all_succeeded ? AckStatus::OsInjectOk : AckStatus::OsInjectFail,
                                 .first_event_id = 1,
                                 .last_event_id = progress.last_id};
    protocol::Frame frame;
    frame.channel = protocol::Channel::Input;
    frame.stream_id = protocol::Frame::kInputStream;
    frame.payload_type = PayloadType::InputAck;
    frame.payload = ack.encode().value();
    return link_.send_frame(frame, "input ack");
}

void InputRouting::release_if_silent(Duration silence) {
    if (last_key_ && controller_repeats_keys_) {
        const bool repeating = last_key_->repeated != 0;
        if (silence >= (repeating ? kMaxSilenceWhileRepeating : kMaxSilenceBeforeRepeating)) {
            last_key_->action = protocol::KeyEventAction::Up;
            injection_->inject({{.body = *std::exchange(last_key_, std::nullopt)}, false});
        }
    }
    if (silence < kMaxSilenceWithKeys || !idle()) return;
    if (silence < kMaxSilenceWithButtons) {
        backend_.release_keys();
    } else {
        backend_.release_input();
    }
}

void InputRouting::restart(Instant) {
    injection_.reset();  // releases all keys before the new thread starts
    injection_ = std::make_unique<InjectionThread>(backend_, link_.waker);
    sequencer_ = {};
    last_key_.reset();
    some_lost_ = false;
    acknowledged_ = 0;
    last_move_ = 0;
}

}  // namespace quillomar::host
