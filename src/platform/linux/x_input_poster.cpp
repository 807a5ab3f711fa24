#include "platform/linux/x_input_poster.h"

#include <X11/extensions/XTest.h>

#include <algorithm>

#include "platform/linux/x_screens.h"

namespace quillomar::platform {
namespace {

constexpr std::int32_t kPixelsPerClick = 50;
constexpr std::int32_t kMaxPixels = 100 * kPixelsPerClick;  ///< per event

}  // namespace

bool XInputPoster::connect() {
    if (devices_ && !devices_->connection.lost()) return true;
    devices_.reset();
    auto connection = XConnection::open();
    int events = 0, errors = 0, major = 0, minor = 0;
    if (!connection || !x_has_desktop(*connection) ||
        !XTestQueryExtension(connection->get(), &events, &errors, &major, &minor)) {
        return false;
    }
    devices_ = std::make_unique<Devices>(*std::move(connection));
    return true;
}

bool XInputPoster::permitted() {
    std::lock_guard lock(devices_lock_);
    return connect();
}

bool XInputPoster::key(std::uint16_t key_code, bool down, std::uint8_t modifiers) {
    std::lock_guard lock(devices_lock_);
    return connect() && devices_->keyboard.key(key_code, down, modifiers);
}

bool XInputPoster::text(char32_t character) {
    std::lock_guard lock(devices_lock_);
    return connect() && devices_->keyboard.type(character);
}

bool XInputPoster::pointer(PointerEvent event, std::int32_t x, std::int32_t y) {
    std::lock_guard lock(devices_lock_);
    if (!connect()) return false;
    ::Display* display = devices_->connection.get();
    XTestFakeMotionEvent(display, -1, x, y, CurrentTime);
    switch (event) {
        case PointerEvent::LeftDown: XTestFakeButtonEvent(display, 1, True, CurrentTime); break;
        case PointerEvent::LeftUp: XTestFakeButtonEvent(display, 1, False, CurrentTime); break;
        case PointerEvent::RightDown: XTestFakeButtonEvent(display, 3, True, CurrentTime); break;
        case PointerEvent::RightUp: XTestFakeButtonEvent(display, 3, False, CurrentTime); break;
        case PointerEvent::MiddleDown: XTestFakeButtonEvent(display, 2, True, CurrentTime); break;
        case PointerEvent::MiddleUp: XTestFakeButtonEvent(display, 2, False, CurrentTime); break;
        case PointerEvent::BackDown: XTestFakeButtonEvent(display, 8, True, CurrentTime); break;
        case PointerEvent::BackUp: XTestFakeButtonEvent(display, 8, False, CurrentTime); break;
        case PointerEvent::ForwardDown: XTestFakeButtonEvent(display, 9, True, CurrentTime); break;
        case PointerEvent::ForwardUp: XTestFakeButtonEvent(display, 9, False, CurrentTime); break;
        case PointerEvent::Moved:
        case PointerEvent::LeftDragged:
        case PointerEvent::RightDragged: break;
    }
    return devices_->connection.sync();
}

bool XInputPoster::wheel(std::int32_t vertical, std::int32_t horizontal) {
    std::lock_guard lock(devices_lock_);
    if (!connect()) return false;
    turn(vertical_, vertical);
    turn(horizontal_, horizontal);
    return devices_->connection.sync();
}

void XInputPoster::turn(Wheel& wheel, std::int32_t pixels) {
    if (pixels == 0) return;
    if ((wheel.remainder > 0) != (pixels > 0)) wheel.remainder = 0;  // the direction has changed
    const std::int32_t sum = wheel.remainder + std::clamp(pixels, -kMaxPixels, kMaxPixels);
    wheel.remainder = sum % kPixelsPerClick;
    const unsigned button = pixels > 0 ? wheel.forward : wheel.backward;
    for (std::int32_t clicks = std::abs(sum / kPixelsPerClick); clicks > 0; --clicks) {
        XTestFakeButtonEvent(devices_->connection.get(), button, True, CurrentTime);
        XTestFakeButtonEvent(devices_->connection.get(), button, False, CurrentTime);
    }
}

}  // namespace quillomar::platform
