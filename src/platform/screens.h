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
    std::int32_t x = 0;  ///< its place on the whole desktop, in points
    std::int32_t y = 0;
    std::uint32_t width = 0;
    std::uint32_t height = 0;
    std::uint32_t pixel_width = 0;
    std::uint32_t pixel_height = 0;
    bool operator==(const Display&) const = default;
};

/// A running capture, for one thread at a time; ends when it is released.
class ScreenCapture {
 public:
    virtual ~ScreenCapture() = default;
    /// The first frame at once, and then one after each change: all changes since the frame before are in it.
    /// Nothing when there is none until the deadline. After an error nothing will come any more.
    virtual std::expected<std::optional<CapturedFrame>, CaptureError> next_frame(Instant deadline) = 0;
    virtual void set_frame_rate(std::uint32_t fps) = 0;
};

/// The displays of the desktop, and what they show.
class Screens {
 public:
    virtual ~Screens() = default;

    /// Whether this process may see them now.
    virtual bool permitted() = 0;
    /// The primary display comes first.
    virtual std::expected<std::vector<Display>, CaptureError> displays() = 0;

    struct Settings {
        std::uint32_t frame_rate;  ///< about so many frames a second at most
        bool include_cursor;
    };
    /// Its frames have the display's own pixels. Video codecs need even sides: if the display has an odd one,
    /// its last row or column is repeated.
    virtual std::expected<std::unique_ptr<ScreenCapture>, CaptureError> capture(std::uint32_t display,
                                                                                const Settings& settings) = 0;
};

}  // namespace quillomar::platform
