#include "platform/linux/x_screen_image.h"

#include <X11/Xutil.h>

#include <sys/ipc.h>
#include <sys/shm.h>

#include <cerrno>

#include "base/bands.h"
#include "base/result.h"

namespace quillomar::platform {
namespace {

using namespace capture_error;

bool is_attached(const XShmSegmentInfo& segment) {
    return segment.shmaddr && reinterpret_cast<std::intptr_t>(segment.shmaddr) != -1;
}

}  // namespace

std::expected<std::unique_ptr<XScreenImage>, CaptureError> XScreenImage::of(XConnection& connection,
                                                                            const Display& display) {
    std::unique_ptr<XScreenImage> screen(new XScreenImage(connection, display));
    XShmSegmentInfo& segment = screen->segment_;
    XWindowAttributes root{};
    if (!XShmQueryExtension(connection.get()) ||
        !XGetWindowAttributes(connection.get(), connection.root(), &root)) {
        return fail(OsError{-1, "the X server shares no memory"});
    }
    screen->image_ =
        XShmCreateImage(connection.get(), root.visual, static_cast<unsigned>(root.depth), ZPixmap, nullptr,
                        &segment, display.pixel_width & ~1u, display.pixel_height & ~1u);
    if (!screen->image_) return fail(OsError{-1, "no image for the X display"});
    const XImage& image = *screen->image_;
    if (image.bits_per_pixel < 16 || image.red_mask == 0) {
        return fail(CapabilityUnsupported{"X display without true colours"});
    }
    screen->layout_ = {.bytes = static_cast<std::size_t>(image.bits_per_pixel / 8),
                       .red = static_cast<std::uint32_t>(image.red_mask),
                       .green = static_cast<std::uint32_t>(image.green_mask),
                       .blue = static_cast<std::uint32_t>(image.blue_mask)};

    const std::size_t size = static_cast<std::size_t>(image.bytes_per_line) * screen->height();
    segment.shmid = shmget(IPC_PRIVATE, size, IPC_CREAT | 0600);
    if (segment.shmid < 0) return fail(OsError{errno, "no shared memory for the X display"});
    segment.shmaddr = static_cast<char*>(shmat(segment.shmid, nullptr, 0));
    const bool attached = is_attached(segment) && XShmAttach(connection.get(), &segment);
    const bool accepted = connection.done() && attached;
    shmctl(segment.shmid, IPC_RMID, nullptr);  // it goes once both sides have let go of it
    if (!accepted) return fail(OsError{-1, "the X server can't use the shared memory"});
    screen->image_->data = segment.shmaddr;
    return screen;
}

XScreenImage::~XScreenImage() {
    if (!image_) return;
    if (image_->data) XShmDetach(connection_.get(), &segment_);
    if (is_attached(segment_)) shmdt(segment_.shmaddr);
    image_->data = nullptr;
    XDestroyImage(image_);
}

bool XScreenImage::refresh(std::uint32_t first_row, std::uint32_t rows) {
    XImage part = *image_;
    part.height = static_cast<int>(rows);
    part.data += static_cast<std::size_t>(first_row) * static_cast<std::size_t>(part.bytes_per_line);
    return XShmGetImage(connection_.get(), connection_.root(), &part, x_, y_ + static_cast<int>(first_row),
                        AllPlanes);
}

void XScreenImage::write_bgra(const DirtyRect& part, std::uint8_t* bgra) const {
    const auto* pixels = reinterpret_cast<const std::uint8_t*>(image_->data);
    const auto stride = static_cast<std::size_t>(image_->bytes_per_line);
    base::in_bands(part.height, base::least_rows(part.width), [&](std::size_t first, std::size_t last) {
        for (std::size_t y = part.y + first; y < part.y + last; ++y) {
            platform::write_bgra(layout_, pixels + y * stride + part.x * layout_.bytes, part.width,
                                 bgra + 4 * (y * width() + part.x));
        }
    });
}

}  // namespace quillomar::platform
