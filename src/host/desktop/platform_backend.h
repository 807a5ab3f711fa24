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

/// Everything the daemon needs of the desktop that it shares. One real implementation, and a mock on which
/// the whole session engine runs without a display.
namespace quillomar::host {

using platform::AudioSampleFormat;
using platform::CapturedFrame;
using platform::CaptureError;
using platform::CaptureResource;
using platform::DisplayId;
using platform::PixelFormat;

struct CaptureConfig {
    std::uint32_t width = 0;
    std::uint32_t height = 0;
    std::uint32_t frame_rate = 60;
    PixelFormat format = PixelFormat::Bgra8;
    bool include_cursor = false;
    bool want_dirty_rects = false;
};

struct CaptureStats {
    std::uint64_t frames_delivered = 0;
    std::uint64_t frames_dropped = 0;
    std::uint64_t last_capture_latency_us = 0;
};

/// A running capture of one display. Belongs to one thread at a time; ends when it is released.
class VideoStream {
 public:
    virtual ~VideoStream() = default;
    /// Waits for at most the stream's own interval (66 ms); a still display gives its last frame again.
    virtual std::expected<CapturedFrame, CaptureError> next_frame() = 0;
    virtual Outcome<CaptureError> set_frame_rate(std::uint32_t fps) = 0;
    virtual Outcome<CaptureError> set_resolution(std::uint32_t width, std::uint32_t height) = 0;
    virtual CaptureStats stats() const = 0;
};

struct AudioDeviceId {
    std::string text;
    DEBUG_PAYLOAD(AudioDeviceId, text)
};

struct AudioConfig {
    std::uint32_t sample_rate = 48000;
    std::uint32_t buffer_samples = 480;  ///< for each channel of a chunk
    std::uint8_t channels = 2;
    AudioSampleFormat format = AudioSampleFormat::F32;
};

struct AudioChunk {
    std::variant<std::vector<float>, std::vector<std::int16_t>> samples;  ///< interleaved
    std::uint64_t captured_at_us = 0;
    std::uint32_t sample_rate = 0;
    std::uint8_t channels = 0;
};

/// A running capture of sound. Belongs to one thread at a time; ends when it is released.
class AudioStream {
 public:
    virtual ~AudioStream() = default;
    virtual std::expected<AudioChunk, CaptureError> next_chunk() = 0;
};

struct DisplayInfo {
    DisplayId id;
    std::string name;
    std::int32_t x = 0;  ///< its place on the whole desktop, in points
    std::int32_t y = 0;
    std::uint32_t width = 0;
    std::uint32_t height = 0;
    std::uint32_t pixel_width = 0;
    std::uint32_t pixel_height = 0;
    float scale = 1;  ///< pixels a point
    std::uint32_t refresh_hz = 60;
    bool primary = false;
};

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
DEBUG_ENUM(CaptureBackendKind, ScreenCaptureKit, WindowsGraphicsCapture, DxgiDesktopDuplication, GdiLegacy,
           Pipewire, XComposite, Mock)

struct BackendCapabilities {
    std::string os;
    CaptureBackendKind backend = CaptureBackendKind::Mock;
    std::vector<DisplayInfo> displays;
    std::vector<AudioInputInfo> audio_devices;
    std::vector<PixelFormat> pixel_formats;
    std::vector<AudioSampleFormat> audio_formats;
    std::vector<CaptureResource> granted_permissions;
};

struct KeyInjection {
    std::optional<std::uint32_t> vk = {};       ///< a key code of the platform
    std::optional<std::uint32_t> unicode = {};  ///< a code point to type
    std::optional<std::uint16_t> usage = {};    ///< a key of the USB HID keyboard page
    bool down = false;
    bool flag = false;           ///< carried, read by no backend
    std::uint8_t modifiers = 0;  ///< bits of platform::KeyModifier
    DEBUG_FIELDS(KeyInjection, vk, unicode, usage, down, flag, modifiers)
};

struct MouseInjection {
    static constexpr std::uint8_t kPrimary = 1, kSecondary = 2, kMiddle = 4;

    std::int32_t x = 0;  ///< of the whole desktop, in points
    std::int32_t y = 0;
    std::int32_t wheel_vertical = 0;
    std::int32_t wheel_horizontal = 0;
    std::uint8_t buttons = 0;
    DEBUG_FIELDS(MouseInjection, x, y, wheel_vertical, wheel_horizontal, buttons)
};

struct ScrollInjection {
    double dx = 0;  ///< in pixels
    double dy = 0;
    std::uint32_t x = 0;
    std::uint32_t y = 0;
    std::uint8_t axis = 0;
    std::uint8_t phase = 0;
    DEBUG_FIELDS(ScrollInjection, dx, dy, x, y, axis, phase)
};

struct TouchInjection {
    std::uint32_t contact_id = 0;
    std::uint32_t x = 0;
    std::uint32_t y = 0;
    float pressure = 0;  ///< 0 to 1
    std::uint8_t action = 0;
    DEBUG_FIELDS(TouchInjection, contact_id, x, y, pressure, action)
};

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

/// Any thread of a session may call any operation.
class PlatformBackend {
 public:
    virtual ~PlatformBackend() = default;

    virtual std::expected<std::vector<DisplayInfo>, CaptureError> list_displays() = 0;
    virtual std::expected<std::unique_ptr<VideoStream>, CaptureError> start_video(
        const DisplayId& display, const CaptureConfig& config) = 0;

    virtual std::expected<std::vector<AudioInputInfo>, CaptureError> list_audio_inputs() = 0;
    virtual std::expected<std::unique_ptr<AudioStream>, CaptureError> start_audio(
        const AudioDeviceId& device, const AudioConfig& config) = 0;

    virtual Outcome<CaptureError> keyboard(const KeyInjection& event) = 0;
    virtual Outcome<CaptureError> mouse(const MouseInjection& event) = 0;
    /// The buttons that the backend holds down.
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
    virtual Outcome<CaptureError> set_input_mode(std::uint8_t mode) = 0;
    /// Lets go of every key and button that is still held down. Called when a session ends, however it ends.
    virtual void release_input() {}

    /// What the pointer looks like now: the same object as before while that doesn't change. None on a
    /// desktop without a pointer.
    virtual std::shared_ptr<const platform::PointerPicture> pointer_picture() { return nullptr; }

    virtual BackendCapabilities system_info() = 0;
};

}  // namespace quillomar::host
