#pragma once

#include <cstdint>
#include <expected>
#include <variant>
#include <vector>

#include "base/bytes.h"
#include "protocol/input/input_error.h"

/// Input events of the controller's keyboard, pointer, wheel, touch screen and pen. Positions, scroll
/// distances and pressures have 16 fractional bits.
///
/// Fields named extra, spare, or by their size alone are part of the format. Unless a comment says more, they
/// are transmitted, but nothing reads them.
namespace quillomar::protocol {

enum class KeyEventAction : std::uint8_t { Down = 1, Up = 2, TextCommit = 3 };

struct KeyboardPayload {
    std::uint32_t hid_usage = 0;
    std::uint32_t logical_codepoint = 0;  ///< only for TextCommit
    KeyEventAction action = KeyEventAction::Down;
    std::uint8_t repeated = 0;  ///< 1 if the event was sent because the user holds the key
    std::uint8_t key_extra_2 = 0;
    DEBUG_FIELDS(KeyboardPayload, hid_usage, logical_codepoint, action, repeated, key_extra_2)
};

enum class PointerAction : std::uint8_t { Move = 1, ButtonDown = 2, ButtonUp = 3, Hover = 4 };

struct MousePayload {
    PointerAction action = PointerAction::Move;
    std::uint16_t buttons = 0;  ///< bits 0 to 7
    std::uint32_t x = 0;
    std::uint32_t y = 0;
    std::uint32_t spare_1 = 0;
    std::uint32_t spare_2 = 0;
    std::uint16_t spare_3 = 0;
    DEBUG_FIELDS(MousePayload, action, buttons, x, y, spare_1, spare_2, spare_3)
};

enum class ScrollAxis : std::uint8_t { Vertical = 1, Horizontal = 2, Both = 3 };
enum class ScrollPhase : std::uint8_t { Begin = 1, Update = 2, End = 3, DiscreteTick = 4 };

struct ScrollPayload {
    ScrollAxis axis = ScrollAxis::Vertical;
    ScrollPhase phase = ScrollPhase::Update;
    std::int32_t delta_x = 0;
    std::int32_t delta_y = 0;
    std::uint32_t x = 0;
    std::uint32_t y = 0;
    DEBUG_FIELDS(ScrollPayload, axis, phase, delta_x, delta_y, x, y)
};

enum class TouchAction : std::uint8_t { Begin = 1, Move = 2, End = 3, Cancel = 4 };

struct TouchContact {
    std::uint16_t contact_id = 0;
    std::uint32_t x = 0;
    std::uint32_t y = 0;
    std::uint32_t pressure = 0;  ///< in units of 2^-32
    std::uint8_t contact_byte_1 = 0;
    std::uint8_t contact_byte_2 = 0;
    std::uint16_t contact_flags = 0;  ///< bits 0 to 3; not read
    DEBUG_FIELDS(TouchContact, contact_id, x, y, pressure, contact_byte_1, contact_byte_2, contact_flags)
};

struct TouchPayload {
    TouchAction action = TouchAction::Begin;
    std::vector<TouchContact> contacts;  ///< 1 to 255 contacts
    DEBUG_FIELDS(TouchPayload, action, contacts)
};

enum class PenAction : std::uint8_t { Hover = 1, Down = 2, Move = 3, Up = 4, Cancel = 5 };

struct PenPayload {
    PenAction action = PenAction::Hover;
    std::uint16_t pen_id = 0;
    std::uint32_t x = 0;
    std::uint32_t y = 0;
    std::uint32_t pressure = 0;
    /// The host passes `pen_scalar_2` to `pen_scalar_4` to the desktop, which doesn't use them.
    std::uint16_t pen_scalar_2 = 0;
    std::uint16_t pen_scalar_3 = 0;
    std::uint16_t pen_scalar_4 = 0;
    std::uint16_t buttons = 0;
    bool eraser = false;
    DEBUG_FIELDS(PenPayload, action, pen_id, x, y, pressure, pen_scalar_2, pen_scalar_3, pen_scalar_4,
                 buttons, eraser)
};

/// An event as sent from the controller to the host.
struct InputEventPacket {
    /// Events with ids up to this one are processed in order and acknowledged. Events with higher ids may get
    /// lost.
    static constexpr std::uint64_t kLastSequencedId = std::uint64_t{1} << 40;

    std::uint64_t event_id = 0;
    std::uint64_t client_time_us = 0;
    std::uint32_t extra_1 = 0;
    std::uint32_t extra_2 = 0;
    std::uint16_t modifiers = 0;       ///< bits 0 to 5
    std::uint16_t semantic_flags = 0;  ///< bits 0 to 3; not read
    /// In the order of EventKind.
    std::variant<KeyboardPayload, MousePayload, ScrollPayload, TouchPayload, PenPayload> body;

    EventKind kind() const { return static_cast<EventKind>(body.index() + 1); }

    /// Rejects an event if any length, range or reserved field is invalid.
    static std::expected<InputEventPacket, InputPayloadError> decode(ByteView payload);
    /// Returns an error only for touch events without contacts or with too many.
    std::expected<Bytes, InputPayloadError> encode() const;
    DEBUG_FIELDS(InputEventPacket, event_id, client_time_us, extra_1, extra_2, modifiers, semantic_flags,
                 body)
};

}  // namespace quillomar::protocol
