#pragma once

#include <cstdint>
#include <expected>
#include <memory>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "base/result.h"
#include "platform/capture_error.h"
#include "platform/captured_frame.h"
#include "platform/input_poster.h"
#include "platform/pointer.h"

/// The interface between the daemon and the desktop that it shares. There is one real implementation, and a
/// mock with which sessions run without a display.
namespace quillomar::host {

using platform::AudioSampleFormat;
using platform::CapturedFrame;
using platform::CaptureError;
using platform::CaptureResource;
using platform::DisplayId;
using platform::PixelFormat;

/// Requested format of a capture. `format` must be Bgra8 on a real desktop. `want_dirty_rects` is ignored:
/// frames contain them whenever they are known.
struct CaptureConfig {
    std::uint32_t width = 0;
    std::uint32_t height = 0;
    std::uint32_t frame_rate = 60;
    PixelFormat format = PixelFormat::Bgra8;
    bool include_cursor = false;
    bool want_dirty_rects = false;
};

/// Counters for diagnostics. Real captures count only `frames_delivered`; the other fields are 0.
struct CaptureStats {
    std::uint64_t frames_delivered = 0;
    std::uint64_t frames_dropped = 0;
    std::uint64_t last_capture_latency_us = 0;
};

/// A running capture of one display, which the destructor ends. Not thread-safe.
class VideoStream {
 public:
    virtual ~VideoStream() = default;
    /// Blocks for up to 66 ms. Returns the last frame again if the display hasn't changed.
    virtual std::expected<CapturedFrame, CaptureError> next_frame() = 0;
    virtual Outcome<CaptureError> set_frame_rate(std::uint32_t fps) = 0;
    virtual Outcome<CaptureError> set_resolution(std::uint32_t width, std::uint32_t height) = 0;
    virtual CaptureStats stats() const = 0;
};

struct AudioDeviceId {
    std::string text;
    DEBUG_PAYLOAD(AudioDeviceId, text)
};

/// Requested format of an audio capture.
struct AudioConfig {
    std::uint32_t sample_rate = 48000;
    std::uint32_t buffer_samples = 480;  ///< per channel and chunk
    std::uint8_t channels = 2;
    AudioSampleFormat format = AudioSampleFormat::F32;
};

/// Captured sound. Sessions ignore `captured_at_us`.
struct AudioChunk {
    std::variant<std::vector<float>, std::vector<std::int16_t>> samples;  ///< interleaved
    std::uint64_t captured_at_us = 0;
    std::uint32_t sample_rate = 0;
    std::uint8_t channels = 0;
};

/// A running audio capture, which the destructor ends. Not thread-safe.
class AudioStream {
 public:
    virtual ~AudioStream() = default;
    virtual std::expected<AudioChunk, CaptureError> next_chunk() = 0;
};

/// A display as sessions and the command line see it. `refresh_hz` is always 60, even if the display runs at
/// another rate.
struct DisplayInfo {
    DisplayId id;
    std::string name;
    std::int32_t x = 0;  ///< position on the desktop, in points
    std::int32_t y = 0;
    std::uint32_t width = 0;
    std::uint32_t height = 0;
    std::uint32_t pixel_width = 0;
    std::uint32_t pixel_height = 0;
    float scale = 1;  ///< pixels per point
    std::uint32_t refresh_hz = 60;
    bool primary = false;
};

/// An audio source, for the list that the command line prints. Sessions always capture what the computer
/// plays.
struct AudioInputInfo {
    AudioDeviceId id;
    std::string name;
    std::vector<std::uint32_t> sample_rates;
    std::vector<AudioSampleFormat> formats;
    std::uint8_t channels = 0;
};

enum class CaptureBackendKind : std::uint8_t {
    ScreenCaptureKit = 0,
    WindowsGraphicsCapture = 1,
    DxgiDesktopDuplication = 2,
    GdiLegacy = 3,
    Pipewire = 4,
    XComposite = 5,
    Mock = 6,
};

/// Description of a desktop for the command line. `backend` is Pipewire on Wayland, and ScreenCaptureKit
/// on all other real desktops.
struct BackendCapabilities {
    std::string os;
    CaptureBackendKind backend = CaptureBackendKind::Mock;
    std::vector<DisplayInfo> displays;
    std::vector<AudioInputInfo> audio_devices;
    std::vector<PixelFormat> pixel_formats;
    std::vector<AudioSampleFormat> audio_formats;
    std::vector<CaptureResource> granted_permissions;
};

/// A key event. Backends use the first of `unicode`, `vk` and `usage` that is set.
struct KeyInjection {
    std::optional<std::uint32_t> vk = {};       ///< key code of the platform
    std::optional<std::uint32_t> unicode = {};  ///< code point to type
    std::optional<std::uint16_t> usage = {};    ///< key of the USB HID keyboard page
    bool down = false;
    bool repeated = false;       ///< true if the user holds the key; ignored by all backends
    std::uint8_t modifiers = 0;  ///< bits of platform::KeyModifier
    DEBUG_FIELDS(KeyInjection, vk, unicode, usage, down, repeated, modifiers)
};

/// A mouse event. `buttons` are all buttons that are pressed afterwards. The wheel fields are 0 in events of
/// controllers, which send a ScrollInjection instead.
struct MouseInjection {
    static constexpr std::uint8_t kPrimary = 1, kSecondary = 2, kMiddle = 4, kBack = 8, kForward = 16;

    std::int32_t x = 0;  ///< position on the desktop, in points
    std::int32_t y = 0;
    std::int32_t wheel_vertical = 0;
    std::int32_t wheel_horizontal = 0;
    std::uint8_t buttons = 0;
    DEBUG_FIELDS(MouseInjection, x, y, wheel_vertical, wheel_horizontal, buttons)
};

/// A scroll event. Real desktops only use `dx` and `dy`. `axis` and `phase` are values of
/// protocol::ScrollAxis and protocol::ScrollPhase.
struct ScrollInjection {
    double dx = 0;  ///< in pixels
    double dy = 0;
    std::uint32_t x = 0;
    std::uint32_t y = 0;
    std::uint8_t axis = 0;
    std::uint8_t phase = 0;
    DEBUG_FIELDS(ScrollInjection, dx, dy, x, y, axis, phase)
};

/// The first contact of a touch event. `action` is the value of protocol::TouchAction minus one. Real
/// desktops report touch events as unsupported.
struct TouchInjection {
    std::uint32_t contact_id = 0;
    std::uint32_t x = 0;
    std::uint32_t y = 0;
    float pressure = 0;  ///< 0 to 1
    std::uint8_t action = 0;
    DEBUG_FIELDS(TouchInjection, contact_id, x, y, pressure, action)
};

/// A pen event. `extra_id` contains the pressed buttons, and `action` is a value of protocol::PenAction. The
/// meaning of `extra` is unknown. Real desktops report pen events as unsupported.
struct PenInjection {
    std::uint32_t x = 0;
    std::uint32_t y = 0;
    float pressure = 0;
    float extra[3] = {};
    std::uint16_t pen_id = 0;
    std::uint16_t extra_id = 0;
    std::uint8_t action = 0;
    bool eraser = false;
};

/// Gives a session access to a desktop. Thread-safe.
class PlatformBackend {
 public:
    virtual ~PlatformBackend() = default;

    virtual std::expected<std::vector<DisplayInfo>, CaptureError> list_displays() = 0;
    virtual std::expected<std::unique_ptr<VideoStream>, CaptureError> start_video(
        const DisplayId& display, const CaptureConfig& config) = 0;

    virtual std::expected<std::vector<AudioInputInfo>, CaptureError> list_audio_inputs() = 0;
    virtual std::expected<std::unique_ptr<AudioStream>, CaptureError> start_audio(
        const AudioDeviceId& device, const AudioConfig& config) = 0;

    /// Returns false while the desktop ignores input, for example because a display is changing. Doesn't
    /// block.
    virtual bool ready_for_input() { return true; }
    virtual Outcome<CaptureError> keyboard(const KeyInjection& event) = 0;
    /// Returns true if programs repeat a held key on their own, as on Wayland. On other desktops, a key only
    /// repeats when the controller presses it again.
    virtual bool programs_repeat_keys() const { return false; }
    virtual Outcome<CaptureError> mouse(const MouseInjection& event) = 0;
    /// Returns the buttons that are currently pressed by this backend.
    virtual std::uint8_t mouse_buttons() { return 0; }
    virtual Outcome<CaptureError> move_pointer(std::int32_t x, std::int32_t y) {
        return mouse({.x = x, .y = y});
    }
    virtual Outcome<CaptureError> scroll(const ScrollInjection& event) = 0;
    virtual Outcome<CaptureError> touch(const TouchInjection&) {
        return fail(
            platform::capture_error::CapabilityUnsupported{"macOS has no native touch injection backend"});
    }
    virtual Outcome<CaptureError> pen(const PenInjection&) {
        return fail(
            platform::capture_error::CapabilityUnsupported{"macOS has no native pen injection backend"});
    }
    /// Ignored by real desktops; the mock backend only stores the value.
    virtual Outcome<CaptureError> set_input_mode(std::uint8_t mode) = 0;
    /// Releases all keys that are still pressed, but no mouse buttons.
    virtual void release_keys() {}
    /// Releases all keys and buttons that are still pressed. Called at the end of every session, even after
    /// an error.
    virtual void release_input() {}

    /// Returns the pointer's current image, or nullptr if the desktop has no pointer. Returns the same object
    /// until the image changes.
    virtual std::shared_ptr<const platform::PointerPicture> pointer_picture() { return nullptr; }

    virtual BackendCapabilities system_info() = 0;
};

}  // namespace quillomar::host
