#include "host/input/input_injection.h"

#include <utility>

#include "host/input/input_trace.h"

namespace quillomar::host {
namespace {

using platform::capture_error::PermissionDenied;
using protocol::KeyboardPayload;
using protocol::KeyEventAction;
using protocol::MousePayload;
using protocol::PenPayload;
using protocol::PointerAction;
using protocol::ScrollPayload;
using protocol::TouchPayload;

constexpr double kFixedOne = 65'536;  // fixed-point numbers with 16 fraction bits

std::uint32_t whole(std::uint32_t fixed) { return fixed >> 16; }
std::int32_t signed_whole(std::uint32_t fixed) { return static_cast<std::int32_t>(whole(fixed)); }

std::string outcome_text(const Outcome<CaptureError>& outcome) {
    if (outcome) return "InputInject OK";
    if (const auto* denied = std::get_if<PermissionDenied>(&outcome.error())) {
        return fmt::format(
            "FAIL TCC/permission denied for {}; grant Quillomar Accessibility/Input Monitoring in System "
            "Settings > Privacy & Security",
            base::debug(denied->resource));
    }
    return "FAIL " + base::debug(outcome);
}

template <typename... Args>
void trace_injection(const Outcome<CaptureError>& outcome, fmt::format_string<Args...> event,
                     Args&&... args) {
    if (!input_trace_enabled()) return;
    trace_input("{} -> {}", fmt::format(event, std::forward<Args>(args)...), outcome_text(outcome));
}

/// Converts each type of event into a call of the backend.
struct Injection {
    const protocol::InputEventPacket& event;
    PlatformBackend& backend;
    bool sequenced;

    Outcome<CaptureError> operator()(const KeyboardPayload& key) const {
        const auto usage = static_cast<std::uint16_t>(key.hid_usage);
        KeyInjection injection{.usage = usage,
                               .down = key.action != KeyEventAction::Up,
                               .repeated = key.repeated != 0,
                               .modifiers = static_cast<std::uint8_t>(event.modifiers)};
        if (key.action == KeyEventAction::TextCommit && key.logical_codepoint != 0) {
            injection.unicode = key.logical_codepoint;
        }
        auto outcome = backend.keyboard(injection);
        trace_injection(outcome, "kbd event_id={} hid=0x{:02x} action={}", event.event_id, usage,
                        base::enumerator_name(key.action));
        return outcome;
    }

    Outcome<CaptureError> operator()(const MousePayload& mouse) const {
        const std::int32_t x = signed_whole(mouse.x), y = signed_whole(mouse.y);
        const bool only_moves = !sequenced && mouse.action == PointerAction::Move;
        const auto buttons = static_cast<std::uint8_t>(only_moves ? 0xFF : mouse.buttons);
        auto outcome =
            only_moves ? backend.move_pointer(x, y) : backend.mouse({.x = x, .y = y, .buttons = buttons});
        trace_injection(outcome, "mouse event_id={} action={} x={} y={} btn=0x{:02x}", event.event_id,
                        base::enumerator_name(mouse.action), x, y, buttons);
        return outcome;
    }

    Outcome<CaptureError> operator()(const ScrollPayload& scroll) const {
        const double dx = scroll.delta_x / kFixedOne, dy = scroll.delta_y / kFixedOne;
        auto outcome = backend.scroll({.dx = dx,
                                       .dy = dy,
                                       .x = whole(scroll.x),
                                       .y = whole(scroll.y),
                                       .axis = std::to_underlying(scroll.axis),
                                       .phase = std::to_underlying(scroll.phase)});
        trace_injection(outcome, "scroll event_id={} axis={} phase={} delta=({:.2f},{:.2f})", event.event_id,
                        base::enumerator_name(scroll.axis), base::enumerator_name(scroll.phase), dx, dy);
        return outcome;
    }

    /// Uses only the first finger.
    Outcome<CaptureError> operator()(const TouchPayload& touch) const {
        const protocol::TouchContact& contact = touch.contacts.front();
        const auto pressure = static_cast<float>(contact.pressure / 4'294'967'296.0);
        auto outcome =
            backend.touch({.contact_id = contact.contact_id,
                           .x = whole(contact.x),
                           .y = whole(contact.y),
                           .pressure = pressure,
                           .action = static_cast<std::uint8_t>(std::to_underlying(touch.action) - 1)});
        trace_input("touch event_id={} action={} contacts={} pressure={:.2f} -> {}", event.event_id,
                    base::enumerator_name(touch.action), touch.contacts.size(), pressure,
                    outcome ? outcome_text(outcome)
                            : "expected (MockBackend has no native touch): " + base::debug(outcome.error()));
        return outcome;
    }

    Outcome<CaptureError> operator()(const PenPayload& pen) const {
        const auto pressure = static_cast<float>(pen.pressure / kFixedOne);
        const auto scalar = [](std::uint16_t fixed) { return static_cast<float>(fixed) / 256; };
        auto outcome = backend.pen(
            {.x = whole(pen.x),
             .y = whole(pen.y),
             .pressure = pressure,
             .extra = {scalar(pen.pen_scalar_2), scalar(pen.pen_scalar_3), scalar(pen.pen_scalar_4)},
             .pen_id = pen.pen_id,
             .extra_id = pen.buttons,
             .action = std::to_underlying(pen.action),
             .eraser = pen.eraser});
        trace_injection(outcome, "pen event_id={} action={} pen_id={} x={} y={} pressure={:.2f}",
                        event.event_id, base::enumerator_name(pen.action), pen.pen_id, whole(pen.x),
                        whole(pen.y), pressure);
        return outcome;
    }
};

}  // namespace

Outcome<CaptureError> inject_input_event(const protocol::InputEventPacket& event, PlatformBackend& backend,
                                         bool sequenced) {
    return std::visit(Injection{event, backend, sequenced}, event.body);
}

}  // namespace quillomar::host
