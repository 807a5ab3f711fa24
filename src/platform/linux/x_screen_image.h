#pragma once

#include <X11/Xlib.h>
#include <X11/extensions/XShm.h>

#include <memory>

#include "platform/linux/x_connection.h"
#include "platform/linux/x_pixels.h"
#include "platform/screens.h"

namespace quillomar::platform {

/// Reads a display's pixels through memory that the X server writes to. It must not outlive its connection.
class XScreenImage {
 public:
    static std::expected<std::unique_ptr<XScreenImage>, CaptureError> of(XConnection& connection,
                                                                         const Display& display);
    ~XScreenImage();
    XScreenImage(const XScreenImage&) = delete;
    XScreenImage& operator=(const XScreenImage&) = delete;

    std::uint32_t width() const { return static_cast<std::uint32_t>(image_->width); }
    std::uint32_t height() const { return static_cast<std::uint32_t>(image_->height); }

    /// Writes a part of the display into a picture of the whole. False when the server can't tell what is
    /// there, because the display has changed.
    bool read(const DirtyRect& part, std::uint8_t* bgra);

 private:
    XScreenImage(XConnection& connection, const Display& display)
        : connection_(connection), x_(display.x), y_(display.y) {}

    XConnection& connection_;
    const int x_;
    const int y_;
    XImage* image_ = nullptr;
    XShmSegmentInfo segment_{};
    XPixelLayout layout_{};
};

}  // namespace quillomar::platform
