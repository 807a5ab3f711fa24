#include "app/core/session/remote_input.h"

#include <algorithm>
#include <cmath>

#include "app/core/session/frame_placement.h"
#include "base/clock.h"
#include "client/bridge/calls.h"

namespace quillomar::app {
namespace {

using bridge::KeyAction;
using bridge::PointerActionDto;

constexpr int kKatakana = 0x70092;
constexpr int kMenuKeys[] = {0x700E2, 0x700E3, 0x700E6, 0x700E7};  // Alt and Super

std::int32_t fixed_point(double value) { return static_cast<std::int32_t>(value * 65'536); }

}  // namespace

RemoteInput::RemoteInput(Library& library, const LiveSession& session)
    : library_(library), session_(session) {
    // A host releases all keys and buttons when a session ends.
    connect(&session, &LiveSession::renewed, this, [this] {
        held_keys_.clear();
        held_buttons_ = 0;
    });
}

void RemoteInput::press_key(int usage, int modifiers) {
    const bool repeats = !held_keys_.insert(usage).second;
    send_key(KeyAction::Down, usage, modifiers, repeats);
}

void RemoteInput::release_key(int usage, int modifiers) {
    if (held_keys_.erase(usage) > 0) send_key(KeyAction::Up, usage, modifiers);
}

void RemoteInput::press_button(int button, const PointerInView& place) {
    if (!place.picture.contains(place.pointer)) return;
    held_buttons_ |= button;
    send_pointer(PointerActionDto::ButtonDown, place);
}

void RemoteInput::release_button(int button, const PointerInView& place) {
    if (!(held_buttons_ & button)) return;
    held_buttons_ &= ~button;
    send_pointer(PointerActionDto::ButtonUp, place);
}

/// A pointer outside the picture moves along its edge. This opens hidden panels there, and dragging
/// continues.
void RemoteInput::move_pointer(const PointerInView& place) {
    if (!place.picture.isEmpty()) send_pointer(PointerActionDto::Move, place);
}

void RemoteInput::scroll(QPointF amount, const PointerInView& place) {
    const auto point = remote_point(place);
    if (!point || amount.isNull()) return;
    const bool sideways = std::abs(amount.x()) > std::abs(amount.y());
    send({.kind = bridge::InputEventKind::Scroll,
          .x = fixed_point(point->x()),
          .y = fixed_point(point->y()),
          .scroll_axis = sideways ? bridge::ScrollAxisDto::Horizontal : bridge::ScrollAxisDto::Vertical,
          .scroll_phase = bridge::ScrollPhaseDto::Update,
          .scroll_dx = fixed_point(amount.x()),
          .scroll_dy = fixed_point(amount.y())});
}

/// Releases letters before modifiers, which have the highest usages. Otherwise, the letters could be
/// interpreted without their modifiers.
///
/// Programs open their menu if Alt is pressed alone, and desktops if Super is. What the user types after
/// Alt+Tab would then operate that menu. It stays closed if another key is pressed in between. Katakana does
/// nothing together with Alt or Super. Control and Shift can switch the keyboard layout.
void RemoteInput::release_all() {
    if (std::ranges::any_of(kMenuKeys, [this](int key) { return held_keys_.contains(key); }))
        press_key(kKatakana, 0);
    for (const int usage : std::exchange(held_keys_, {})) send_key(KeyAction::Up, usage, 0);
    if (std::exchange(held_buttons_, 0) != 0) send_pointer(PointerActionDto::ButtonUp, {});
}

void RemoteInput::send_key(KeyAction action, int usage, int modifiers, bool repeat) {
    send({.kind = bridge::InputEventKind::Keyboard,
          .modifiers = modifiers,
          .repeat = repeat,
          .hid_usage = usage,
          .key_action = action,
          .key_extra_1 = repeat});
}

/// Uses the pointer's last position if `place` is empty.
void RemoteInput::send_pointer(PointerActionDto action, const PointerInView& place) {
    last_point_ = remote_point(place).value_or(last_point_);
    send({.kind = bridge::InputEventKind::Mouse,
          .pointer_action = action,
          .buttons = held_buttons_,
          .x = fixed_point(last_point_.x()),
          .y = fixed_point(last_point_.y())});
}

std::optional<QPoint> RemoteInput::remote_point(const PointerInView& place) const {
    return map_point_to_remote(place.picture, place.pointer, remote_rect_, frame_size_);
}

/// The client library numbers events, sends them repeatedly and handles errors.
void RemoteInput::send(bridge::InputEvent event) {
    event.client_time_us = static_cast<std::int64_t>(base::unix_time_us());
    library_.ask<call::session_send_input_event>(session_.session(), event);
}

}  // namespace quillomar::app
