#pragma once

#include <X11/extensions/Xfixes.h>

#include <memory>
#include <mutex>
#include <optional>

#include "platform/linux/x_connection.h"
#include "platform/pointer.h"

namespace quillomar::platform {

struct XFreeDeleter {
    void operator()(void* memory) const { XFree(memory); }
};
/// The pointer's image and its position on the desktop.
using XCursorImage = std::unique_ptr<XFixesCursorImage, XFreeDeleter>;

inline XCursorImage read_cursor(const XConnection& connection) {
    return XCursorImage(XFixesGetCursorImage(connection.get()));
}

class XPointer : public Pointer {
 public:
    std::optional<PointerPosition> position() override;
    std::shared_ptr<const PointerPicture> picture() override;

 private:
    bool connect();
    bool picture_is_current();

    std::mutex connection_lock_;
    std::optional<XConnection> connection_;
    int cursor_events_ = 0;
    std::shared_ptr<const PointerPicture> picture_;
};

}  // namespace quillomar::platform
