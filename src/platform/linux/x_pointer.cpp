#include "platform/linux/x_pointer.h"

#include <algorithm>

namespace quillomar::platform {
namespace {

std::shared_ptr<const PointerPicture> picture_of(const XFixesCursorImage& image) {
    if (image.width == 0 || image.height == 0) return nullptr;
    auto picture = std::make_shared<PointerPicture>();
    picture->width = image.width;
    picture->height = image.height;
    picture->hotspot_x = std::min<std::uint16_t>(image.xhot, image.width - 1);
    picture->hotspot_y = std::min<std::uint16_t>(image.yhot, image.height - 1);
    const std::size_t pixels = std::size_t{image.width} * image.height;
    picture->rgba.reserve(4 * pixels);
    for (std::size_t i = 0; i < pixels; ++i) {
        const unsigned long argb = image.pixels[i];
        for (const int shift : {16, 8, 0, 24}) {
            picture->rgba.push_back(static_cast<std::uint8_t>(argb >> shift));
        }
    }
    return picture;
}

}  // namespace

bool XPointer::connect() {
    if (connection_ && !connection_->lost()) return true;
    connection_.reset();
    picture_.reset();
    auto connection = XConnection::open();
    int errors = 0;
    if (!connection || !XFixesQueryExtension(connection->get(), &cursor_events_, &errors)) return false;
    XFixesSelectCursorInput(connection->get(), connection->root(), XFixesDisplayCursorNotifyMask);
    connection_ = *std::move(connection);
    return true;
}

std::optional<PointerPosition> XPointer::position() {
    std::lock_guard lock(connection_lock_);
    if (!connect()) return std::nullopt;
    Window root = 0;
    Window child = 0;
    int x = 0, y = 0, window_x = 0, window_y = 0;
    unsigned buttons = 0;
    if (!XQueryPointer(connection_->get(), connection_->root(), &root, &child, &x, &y, &window_x, &window_y,
                       &buttons)) {
        return std::nullopt;
    }
    return PointerPosition{static_cast<double>(x), static_cast<double>(y)};
}

std::shared_ptr<const PointerPicture> XPointer::picture() {
    std::lock_guard lock(connection_lock_);
    if (!connect()) return nullptr;
    if (!picture_is_current()) {
        const XCursorImage image = read_cursor(*connection_);
        picture_ = image ? picture_of(*image) : nullptr;
    }
    return picture_;
}

bool XPointer::picture_is_current() {
    bool current = picture_ != nullptr;
    while (XPending(connection_->get()) > 0) {
        XEvent event;
        XNextEvent(connection_->get(), &event);
        if (event.type == cursor_events_ + XFixesCursorNotify) current = false;
    }
    return current;
}

}  // namespace quillomar::platform
