#pragma once

#include <X11/Xlib.h>

#include <expected>
#include <memory>
#include <mutex>

#include "platform/capture_error.h"

namespace quillomar::platform {

/// A connection to the X server. What makes Xlib end the process is an ordinary failure here: a request that
/// the server refuses, and a server that goes away.
///
/// Belongs to one thread at a time.
class XConnection {
 public:
    /// To the server that DISPLAY names.
    static std::expected<XConnection, CaptureError> open();

    ::Display* get() const { return state_->display; }
    Window root() const { return DefaultRootWindow(get()); }
    int descriptor() const { return ConnectionNumber(get()); }

    /// Waits until the server has done what it was asked for. False when it refused some of it, or is gone.
    bool done();
    /// The server is gone. Nothing that is called after that does anything.
    bool lost() const { return state_->lost; }

 private:
    struct State {
        ~State();
        ::Display* display = nullptr;
        bool lost = false;
    };
    explicit XConnection(std::unique_ptr<State> state) : state_(std::move(state)) {}

    std::unique_ptr<State> state_;
};

/// While it lives, the server serves this connection only. No other one of this process can be opened then:
/// that would wait for the server, and this one for that.
class XGrabbedServer {
 public:
    explicit XGrabbedServer(const XConnection& connection);
    ~XGrabbedServer();
    XGrabbedServer(const XGrabbedServer&) = delete;
    XGrabbedServer& operator=(const XGrabbedServer&) = delete;

 private:
    ::Display* const server_;
    const std::lock_guard<std::mutex> none_opens_;
};

}  // namespace quillomar::platform
