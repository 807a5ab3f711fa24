#pragma once

#include <X11/Xlib.h>
#include <X11/extensions/XShm.h>

#include <memory>

#include "platform/linux/x_connection.h"
#include "platform/linux/x_pixels.h"
#include "platform/screens.h"

namespace quillomar::platform {

/// Reads a display's pixels through memory that is shared with the X server. Must be destroyed before its
/// connection.
class XScreenImage {
 public:
    static std::expected<std::unique_ptr<XScreenImage>, CaptureError> of(XConnection& connection,
                                                                         const Display& display);
    ~XScreenImage();
    XScreenImage(const XScreenImage&) = delete;
    XScreenImage& operator=(const XScreenImage&) = delete;

    /// Return the size of the frames: that of the display, rounded up to even numbers.
    std::uint32_t width() const { return (display_width() + 1) & ~1u; }
    std::uint32_t height() const { return (display_height() + 1) & ~1u; }

    /// Copies a part of the display to the same place in `bgra`, which has the size of a whole frame. If the
    /// display's size is odd, duplicates its last row or column. Returns false if the server can't read that
    /// part, because the display has changed.
    bool read(const DirtyRect& part, std::uint8_t* bgra);

 private:
    XScreenImage(XConnection& connection, const Display& display)
        : connection_(connection), x_(display.x), y_(display.y) {}
    std::uint32_t display_width() const { return static_cast<std::uint32_t>(image_->width); }
    std::uint32_t display_height() const { return static_cast<std::uint32_t>(image_->height); }

    XConnection& connection_;
    const int x_;
    const int y_;
    XImage* image_ = nullptr;
    XShmSegmentInfo segment_{};
    XPixelLayout layout_{};
};

}  // namespace quillomar::platform
