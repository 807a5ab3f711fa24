#include "platform/linux/x_connection.h"

#include <X11/extensions/XInput2.h>

#include <utility>

#include "base/result.h"

namespace quillomar::platform {
namespace {

/// The connection on which the server last rejected a request from this thread.
thread_local ::Display* refused_on = nullptr;

/// Held while Xlib opens a connection. Xlib waits for the server then, and blocks other calls in the
/// meantime.
std::mutex opening_lock;

int on_refusal(::Display* display, XErrorEvent*) {
    refused_on = display;
    return 0;
}

int on_lost_connection(::Display*) { return 0; }

/// Called by Xlib when a connection is lost. Xlib expects the process to exit here, and leaves the connection
/// locked.
void mark_connection_lost(::Display* display, void* lost) {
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

/// Keeps one connection open until the process ends. libXext and libXi free state that all threads share when
/// their last connection is closed, even while another thread is opening a new one.
void keep_one_open() {
    static ::Display* kept = nullptr;
    static bool lost = false;
    if (kept) return;
    kept = XOpenDisplay(nullptr);
    if (!kept) return;
    XSetIOErrorExitHandler(kept, mark_connection_lost, &lost);
    int major = 2, minor = 0;
    XIQueryVersion(kept, &major, &minor);  // makes both libraries allocate that state
}

}  // namespace

std::expected<XConnection, CaptureError> XConnection::open() {
    prepare_xlib();
    std::lock_guard lock(opening_lock);
    keep_one_open();
    auto state = std::make_unique<State>();
    state->display = XOpenDisplay(nullptr);
    if (!state->display) {
        return fail(capture_error::OsError{-1, std::string("no X display ") + XDisplayName(nullptr)});
    }
    XSetIOErrorExitHandler(state->display, mark_connection_lost, &state->lost);
    return XConnection(std::move(state));
}

XConnection::State::~State() {
    if (display) XCloseDisplay(display);
}

XGrabbedServer::XGrabbedServer(const XConnection& connection)
    : server_(connection.get()), opening_lock_(opening_lock) {
    XGrabServer(server_);
}

XGrabbedServer::~XGrabbedServer() {
    XUngrabServer(server_);
    XFlush(server_);
}

bool XConnection::sync() {
    XSync(get(), False);
    return std::exchange(refused_on, nullptr) != get() && !lost();
}

}  // namespace quillomar::platform
