#include "platform/linux/x_connection.h"

#include <utility>

#include "base/result.h"

namespace quillomar::platform {
namespace {

/// The connection on which the server last refused a request of this thread.
thread_local ::Display* refused_on = nullptr;

int on_refusal(::Display* display, XErrorEvent*) {
    refused_on = display;
    return 0;
}

int on_lost_connection(::Display*) { return 0; }

/// Xlib then keeps the connection locked for this thread, because it expects the process to end here.
void stay_alive(::Display* display, void* lost) {
    *static_cast<bool*>(lost) = true;
    XUnlockDisplay(display);
}

void prepare_xlib() {
    static const bool prepared = [] {
        XInitThreads();
        XSetErrorHandler(on_refusal);
        XSetIOErrorHandler(on_lost_connection);
        return true;
    }();
    (void)prepared;
}

}  // namespace

std::expected<XConnection, CaptureError> XConnection::open() {
    prepare_xlib();
    auto state = std::make_unique<State>();
    state->display = XOpenDisplay(nullptr);
    if (!state->display) {
        return fail(capture_error::OsError{-1, std::string("no X display ") + XDisplayName(nullptr)});
    }
    XSetIOErrorExitHandler(state->display, stay_alive, &state->lost);
    return XConnection(std::move(state));
}

XConnection::State::~State() {
    if (display) XCloseDisplay(display);
}

bool XConnection::done() {
    XSync(get(), False);
    return std::exchange(refused_on, nullptr) != get() && !lost();
}

}  // namespace quillomar::platform
