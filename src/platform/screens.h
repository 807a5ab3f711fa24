#pragma once

#include <cstdint>
#include <expected>
#include <memory>
#include <optional>
#include <vector>

#include "base/clock.h"
#include "platform/capture_error.h"
#include "platform/captured_frame.h"

namespace quillomar::platform {

struct Display {
    std::uint32_t number = 0;
    std::int32_t x = 0;  ///< position on the whole desktop, in points
    std::int32_t y = 0;
    std::uint32_t width = 0;
    std::uint32_t height = 0;
    std::uint32_t pixel_width = 0;
    std::uint32_t pixel_height = 0;
    bool operator==(const Display&) const = default;
};

/// A running capture of a display, which the destructor ends. Not thread-safe.
class ScreenCapture {
 public:
    virtual ~ScreenCapture() = default;
    /// Returns the first frame immediately, and later ones as soon as the display changes. Each frame
    /// contains all changes since the previous one. Returns std::nullopt if there is none until the deadline.
    /// After an error, the capture can't be used any longer.
    virtual std::expected<std::optional<CapturedFrame>, CaptureError> next_frame(Instant deadline) = 0;
    virtual void set_frame_rate(std::uint32_t fps) = 0;
};

/// The displays of the desktop. Thread-safe.
class Screens {
 public:
    virtual ~Screens() = default;

    /// Returns true if this process can currently capture the displays.
    virtual bool permitted() = 0;
    /// Returns all displays, starting with the primary one.
    virtual std::expected<std::vector<Display>, CaptureError> displays() = 0;

    struct Settings {
        std::uint32_t frame_rate;  ///< approximate maximum, per second
        bool include_cursor;
    };
    /// Starts a capture with the display's full resolution. Video codecs need even sizes: if the display's
    /// width or height is odd, the last column or row is duplicated.
    virtual std::expected<std::unique_ptr<ScreenCapture>, CaptureError> capture(std::uint32_t display,
                                                                                const Settings& settings) = 0;
};

}  // namespace quillomar::platform
