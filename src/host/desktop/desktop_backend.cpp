#include "host/desktop/desktop_backend.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "host/desktop/desktop_audio_stream.h"
#include "host/desktop/desktop_capture_stream.h"
#include "host/desktop/key_codes.h"
#include "platform/platform_name.h"

namespace quillomar::host {
namespace {

using namespace platform::capture_error;
using platform::PointerEvent;

constexpr std::uint8_t kPrimary = MouseInjection::kPrimary;
constexpr std::uint8_t kSecondary = MouseInjection::kSecondary;

struct Button {
    std::uint8_t bit;  ///< in MouseInjection::buttons
    PointerEvent down, up;
};
constexpr Button kButtons[] = {
    {kPrimary, PointerEvent::LeftDown, PointerEvent::LeftUp},
    {kSecondary, PointerEvent::RightDown, PointerEvent::RightUp},
    {MouseInjection::kMiddle, PointerEvent::MiddleDown, PointerEvent::MiddleUp},
    {MouseInjection::kBack, PointerEvent::BackDown, PointerEvent::BackUp},
    {MouseInjection::kForward, PointerEvent::ForwardDown, PointerEvent::ForwardUp}};

bool is_scalar_value(std::uint32_t code_point) {
    return code_point <= 0x10FFFF && (code_point < 0xD800 || code_point > 0xDFFF);
}

/// Returns the events to post for a change of the pressed buttons, or for a movement if the buttons are the
/// same.
std::vector<PointerEvent> pointer_events(std::uint8_t before, std::uint8_t now) {
    std::vector<PointerEvent> events;
    for (const Button& button : kButtons) {
        if (before & ~now & button.bit) events.push_back(button.up);
    }
    for (const Button& button : kButtons) {
        if (now & ~before & button.bit) events.push_back(button.down);
    }
    if (!events.empty()) return events;

    if (now & kPrimary) return {PointerEvent::LeftDragged};
    return {now & kSecondary ? PointerEvent::RightDragged : PointerEvent::Moved};
}

/// Adds the amount to the remainder of earlier ones. Removes the whole steps from the sum and returns them.
std::int32_t take_steps(double& remainder, double amount) {
    const double sum = remainder + amount;
    const double steps = std::trunc(sum);
    remainder = sum - steps;
    using Limits = std::numeric_limits<std::int32_t>;
    return static_cast<std::int32_t>(std::clamp<double>(steps, Limits::min(), Limits::max()));
}

}  // namespace

std::expected<std::vector<DisplayInfo>, CaptureError> DesktopBackend::list_displays() {
    TRY(const std::vector<platform::Display> displays, desktop_.screens->displays());
    std::vector<DisplayInfo> list;
    for (const platform::Display& display : displays) {
        const std::string number = std::to_string(display.number);
        list.push_back({.id = {number},
                        .name = "macOS Display " + number,
                        .x = display.x,
                        .y = display.y,
                        .width = display.width,
                        .height = display.height,
                        .pixel_width = display.pixel_width,
                        .pixel_height = display.pixel_height,
                        .scale = display.width == 0 ? 1
                                                    : static_cast<float>(display.pixel_width) /
                                                          static_cast<float>(display.width),
                        .refresh_hz = 60,
                        .primary = list.empty()});
    }
    return list;
}

std::expected<std::unique_ptr<VideoStream>, CaptureError> DesktopBackend::start_video(
    const DisplayId& display, const CaptureConfig& config) {
    if (!desktop_.screens->permitted()) return fail(PermissionDenied{CaptureResource::Screen});
    if (config.format != PixelFormat::Bgra8) {
        return fail(CapabilityUnsupported{"macos capture currently emits Bgra8"});
    }
    TRY(const std::vector<platform::Display> displays, desktop_.screens->displays());
    const auto found = std::ranges::find(displays, display.text, [](const platform::Display& candidate) {
        return std::to_string(candidate.number);
    });
    if (found == displays.end()) return fail(DeviceUnavailable{"unknown macOS display id " + display.text});
    return DesktopCaptureStream::start(desktop_, *found, config);
}

std::expected<std::vector<AudioInputInfo>, CaptureError> DesktopBackend::list_audio_inputs() {
    std::vector<AudioInputInfo> infos;
    const auto inputs = desktop_.sound ? desktop_.sound->list() : std::vector<platform::SoundInput>();
    if (!inputs) return infos;
    for (const platform::SoundInput& input : *inputs) {
        infos.push_back({.id = {input.id},
                         .name = input.name + (input.is_default ? " (default)" : ""),
                         .sample_rates = {44'100, 48'000},
                         .formats = {AudioSampleFormat::F32, AudioSampleFormat::I16},
                         .channels = 2});
    }
    return infos;
}

std::expected<std::unique_ptr<AudioStream>, CaptureError> DesktopBackend::start_audio(
    const AudioDeviceId& device, const AudioConfig& config) {
    if (!desktop_.sound) return fail(PermissionDenied{CaptureResource::Audio});
    if (!device.text.empty()) {
        return fail(CapabilityUnsupported{"only what the computer plays can be captured"});
    }
    return DesktopAudioStream::start(desktop_.sound, config);
}

Outcome<CaptureError> DesktopBackend::require_input() const {
    if (desktop_.input->permitted()) return {};
    return fail(PermissionDenied{CaptureResource::InputInject});
}

Outcome<CaptureError> DesktopBackend::keyboard(const KeyInjection& event) {
    TRY_DO(require_input());
    std::lock_guard lock(input_lock_);
    if (event.unicode) {
        if (!is_scalar_value(*event.unicode)) {
            return fail(CapabilityUnsupported{"key event unicode codepoint is not a scalar value"});
        }
        if (desktop_.input->text(*event.unicode)) return {};
        return fail(OsError{-1, "CGEventCreateKeyboardEvent returned null"});
    }

    std::optional<std::uint16_t> key;
    if (event.vk && *event.vk <= 0xFFFF) {
        key = static_cast<std::uint16_t>(*event.vk);
    } else if (event.usage) {
        key = key_code_for_usage(*event.usage);
    }
    if (!key) return fail(CapabilityUnsupported{"key event requires vk or mapped USB HID usage"});
    if (!desktop_.input->key(*key, event.down, event.modifiers)) {
        return fail(OsError{-1, "CGEventCreate returned null"});
    }
    if (event.down) {
        held_keys_.insert(*key);
    } else {
        held_keys_.erase(*key);
    }
    return {};
}

Outcome<CaptureError> DesktopBackend::mouse(const MouseInjection& event) {
    TRY_DO(require_input());
    std::lock_guard lock(input_lock_);
    return post_mouse(event);
}

std::uint8_t DesktopBackend::mouse_buttons() {
    std::lock_guard lock(input_lock_);
    return last_mouse_.buttons;
}

Outcome<CaptureError> DesktopBackend::move_pointer(std::int32_t x, std::int32_t y) {
    TRY_DO(require_input());
    std::lock_guard lock(input_lock_);
    return post_mouse({.x = x, .y = y, .buttons = last_mouse_.buttons});
}

Outcome<CaptureError> DesktopBackend::post_mouse(const MouseInjection& event) {
    for (const PointerEvent step : pointer_events(last_mouse_.buttons, event.buttons)) {
        if (!desktop_.input->pointer(step, event.x, event.y)) {
            return fail(OsError{-1, "CGEventCreate returned null"});
        }
    }
    TRY_DO(post_wheel(event.wheel_vertical, event.wheel_horizontal));
    last_mouse_ = event;
    return {};
}

Outcome<CaptureError> DesktopBackend::post_wheel(std::int32_t vertical, std::int32_t horizontal) {
    if (vertical == 0 && horizontal == 0) return {};
    if (desktop_.input->wheel(vertical, horizontal)) return {};
    return fail(OsError{-1, "CGEventCreate returned null"});
}

Outcome<CaptureError> DesktopBackend::scroll(const ScrollInjection& event) {
    TRY_DO(require_input());
    std::lock_guard lock(input_lock_);
    if (!std::isfinite(event.dx) || !std::isfinite(event.dy)) {
        return fail(OsError{-1, "scroll delta is not finite"});
    }
    const std::int32_t horizontal = take_steps(scroll_remainder_x_, event.dx);
    const std::int32_t vertical = take_steps(scroll_remainder_y_, -event.dy);
    return post_wheel(vertical, horizontal);
}

void DesktopBackend::release_keys() {
    std::lock_guard lock(input_lock_);
    for (const std::uint16_t key : held_keys_) desktop_.input->key(key, false, 0);
    held_keys_.clear();
}

void DesktopBackend::release_input() {
    release_keys();
    std::lock_guard lock(input_lock_);
    if (last_mouse_.buttons != 0) {
        (void)post_mouse({.x = last_mouse_.x, .y = last_mouse_.y});
        last_mouse_.buttons = 0;
    }
}

BackendCapabilities DesktopBackend::system_info() {
    BackendCapabilities info{
        .os = std::string(platform::kDeviceOsName),
        .backend = desktop_.wayland ? CaptureBackendKind::Pipewire : CaptureBackendKind::ScreenCaptureKit,
        .displays = list_displays().value_or(std::vector<DisplayInfo>()),
        .audio_devices = list_audio_inputs().value(),
        .pixel_formats = {PixelFormat::Bgra8},
        .audio_formats = {AudioSampleFormat::F32, AudioSampleFormat::I16},
        .granted_permissions = {}};
    if (desktop_.screens->permitted()) info.granted_permissions.push_back(CaptureResource::Screen);
    if (!info.audio_devices.empty()) info.granted_permissions.push_back(CaptureResource::Audio);
    if (desktop_.input->permitted()) info.granted_permissions.push_back(CaptureResource::InputInject);
    return info;
}

}  // namespace quillomar::host
