#include "client/bridge/input_packet.h"

#include "client/bridge/saturated.h"

namespace quillomar::client::bridge {
namespace {

/// The protocol supports eight mouse buttons, but some mice have more.
std::uint16_t mouse_buttons(std::int32_t pressed) { return static_cast<std::uint8_t>(std::max(pressed, 0)); }

protocol::KeyEventAction wire(KeyAction action) {
    using enum protocol::KeyEventAction;
    switch (action) {
        case KeyAction::Down: return Down;
        case KeyAction::Up: return Up;
        case KeyAction::TextCommit: return TextCommit;
    }
    std::unreachable();
}

protocol::PointerAction wire(PointerActionDto action) {
    using enum protocol::PointerAction;
    switch (action) {
        case PointerActionDto::Move: return Move;
        case PointerActionDto::ButtonDown: return ButtonDown;
        case PointerActionDto::ButtonUp: return ButtonUp;
        case PointerActionDto::Hover: return Hover;
    }
    std::unreachable();
}

protocol::ScrollAxis wire(ScrollAxisDto axis) {
    using enum protocol::ScrollAxis;
    switch (axis) {
        case ScrollAxisDto::Vertical: return Vertical;
        case ScrollAxisDto::Horizontal: return Horizontal;
        case ScrollAxisDto::Both: return Both;
    }
    std::unreachable();
}

protocol::ScrollPhase wire(ScrollPhaseDto phase) {
    using enum protocol::ScrollPhase;
    switch (phase) {
        case ScrollPhaseDto::Begin: return Begin;
        case ScrollPhaseDto::Update: return Update;
        case ScrollPhaseDto::End: return End;
        case ScrollPhaseDto::DiscreteTick: return DiscreteTick;
    }
    std::unreachable();
}

protocol::PenAction wire(PenActionDto action) {
    using enum protocol::PenAction;
    switch (action) {
        case PenActionDto::Down: return Down;
        case PenActionDto::Move: return Move;
        case PenActionDto::Up: return Up;
        case PenActionDto::Hover: return Hover;
        case PenActionDto::Cancel: return Cancel;
    }
    std::unreachable();
}

decltype(protocol::InputEventPacket::body) body_of(const InputEvent& event) {
    const auto x = unsigned_field<std::uint32_t>(event.x);
    const auto y = unsigned_field<std::uint32_t>(event.y);
    switch (event.kind) {
        case InputEventKind::Keyboard:
            return protocol::KeyboardPayload{
                .hid_usage = unsigned_field<std::uint32_t>(event.hid_usage),
                .logical_codepoint = unsigned_field<std::uint32_t>(event.code_point),
                .action = wire(event.key_action),
                .repeated = unsigned_field<std::uint8_t>(event.key_extra_1),
                .key_extra_2 = unsigned_field<std::uint8_t>(event.key_extra_2)};
        case InputEventKind::Mouse:
            return protocol::MousePayload{.action = wire(event.pointer_action),
                                          .buttons = mouse_buttons(event.buttons),
                                          .x = x,
                                          .y = y,
                                          .spare_1 = static_cast<std::uint32_t>(event.mouse_extra_1),
                                          .spare_2 = static_cast<std::uint32_t>(event.mouse_extra_2),
                                          .spare_3 = unsigned_field<std::uint16_t>(event.mouse_extra_3)};
        case InputEventKind::Scroll:
            return protocol::ScrollPayload{.axis = wire(event.scroll_axis),
                                           .phase = wire(event.scroll_phase),
                                           .delta_x = event.scroll_dx,
                                           .delta_y = event.scroll_dy,
                                           .x = x,
                                           .y = y};
        default:
            return protocol::PenPayload{.action = wire(event.pen_action),
                                        .pen_id = unsigned_field<std::uint16_t>(event.pen_id),
                                        .x = x,
                                        .y = y,
                                        .pressure = unsigned_field<std::uint32_t>(event.pen_pressure),
                                        .pen_scalar_2 = unsigned_field<std::uint16_t>(event.pen_extra_1),
                                        .pen_scalar_3 = unsigned_field<std::uint16_t>(event.pen_extra_2),
                                        .pen_scalar_4 = unsigned_field<std::uint16_t>(event.pen_extra_3),
                                        .buttons = unsigned_field<std::uint16_t>(event.buttons),
                                        .eraser = event.pen_eraser > 0};
    }
}

}  // namespace

protocol::InputEventPacket input_packet(const InputEvent& event) {
    return {.event_id = unsigned_field<std::uint64_t>(event.event_id),
            .client_time_us = unsigned_field<std::uint64_t>(event.client_time_us),
            .extra_1 = unsigned_field<std::uint32_t>(event.extra_1),
            .extra_2 = unsigned_field<std::uint32_t>(event.extra_2),
            .modifiers = unsigned_field<std::uint16_t>(event.modifiers),
            .semantic_flags = unsigned_field<std::uint16_t>(event.repeat),
            .body = body_of(event)};
}

}  // namespace quillomar::client::bridge
