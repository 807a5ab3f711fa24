#include "platform/linux/x_screen_image.h"

#include <X11/Xutil.h>

#include <sys/ipc.h>
#include <sys/shm.h>

#include <algorithm>
#include <cerrno>

#include "base/parallel_for.h"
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
    screen->image_ = XShmCreateImage(connection.get(), root.visual, static_cast<unsigned>(root.depth),
                                     ZPixmap, nullptr, &segment, display.pixel_width, display.pixel_height);
    if (!screen->image_) return fail(OsError{-1, "no image for the X display"});
    const XImage& image = *screen->image_;
    if (image.bits_per_pixel < 16 || image.red_mask == 0) {
        return fail(CapabilityUnsupported{"X display without true colours"});
    }
    screen->layout_ = {.bytes = static_cast<std::size_t>(image.bits_per_pixel / 8),
                       .red = static_cast<std::uint32_t>(image.red_mask),
                       .green = static_cast<std::uint32_t>(image.green_mask),
                       .blue = static_cast<std::uint32_t>(image.blue_mask)};

    const std::size_t size = static_cast<std::size_t>(image.bytes_per_line) * screen->display_height();
    segment.shmid = shmget(IPC_PRIVATE, size, IPC_CREAT | 0600);
    if (segment.shmid < 0) return fail(OsError{errno, "no shared memory for the X display"});
    segment.shmaddr = static_cast<char*>(shmat(segment.shmid, nullptr, 0));
    connection.sync();  // clears earlier errors, such as a read from a display that has shrunk
    const bool attached = is_attached(segment) && XShmAttach(connection.get(), &segment);
    const bool accepted = connection.sync() && attached;
    shmctl(segment.shmid, IPC_RMID, nullptr);  // deletes the segment once both processes have detached it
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

bool XScreenImage::read(const DirtyRect& part, std::uint8_t* bgra) {
    constexpr std::uint32_t kWord = 4;  // rows are aligned to this many bytes
    const std::uint32_t columns = std::min(part.width, display_width() - part.x);
    const std::uint32_t rows = std::min(part.height, display_height() - part.y);
    const std::size_t stride = (columns * layout_.bytes + kWord - 1) / kWord * kWord;
    XImage image = *image_;
    image.width = static_cast<int>(columns);
    image.height = static_cast<int>(rows);
    image.bytes_per_line = static_cast<int>(stride);
    if (!XShmGetImage(connection_.get(), connection_.root(), &image, x_ + static_cast<int>(part.x),
                      y_ + static_cast<int>(part.y), AllPlanes)) {
        return false;
    }
    const auto* pixels = reinterpret_cast<const std::uint8_t*>(image_->data);
    const auto row_of_frame = [&](std::size_t row) { return bgra + 4 * ((part.y + row) * width() + part.x); };
    base::parallel_for(rows, base::min_rows_per_thread(columns), [&](std::size_t first, std::size_t last) {
        for (std::size_t row = first; row < last; ++row) {
            std::uint8_t* to = row_of_frame(row);
            write_bgra(layout_, pixels + row * stride, columns, to);
            if (columns < part.width) std::copy_n(to + 4 * (columns - 1), 4, to + 4 * columns);
        }
    });
    if (rows < part.height) std::copy_n(row_of_frame(rows - 1), 4 * part.width, row_of_frame(rows));
    return true;
}

}  // namespace quillomar::platform
