#pragma once

#include <X11/Xlib.h>

#include <expected>
#include <memory>
#include <mutex>

#include "platform/capture_error.h"

namespace quillomar::platform {

/// A connection to the X server. If the server rejects a request or exits, functions return an error; by
/// default, Xlib would terminate the process.
///
/// Not thread-safe.
class XConnection {
 public:
    /// Connects to the server that DISPLAY specifies.
    static std::expected<XConnection, CaptureError> open();

    ::Display* get() const { return state_->display; }
    Window root() const { return DefaultRootWindow(get()); }
    int descriptor() const { return ConnectionNumber(get()); }

    /// Blocks until the server has processed all requests. Returns false if it has rejected one, or if the
    /// connection is lost.
    bool sync();
    /// Returns true if the connection to the server is lost. Further requests have no effect.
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

/// Makes the server ignore all other connections until it is destroyed. Opening another connection in this
/// process would cause a deadlock, so XConnection::open() blocks in the meantime.
class XGrabbedServer {
 public:
    explicit XGrabbedServer(const XConnection& connection);
    ~XGrabbedServer();
    XGrabbedServer(const XGrabbedServer&) = delete;
    XGrabbedServer& operator=(const XGrabbedServer&) = delete;

 private:
    ::Display* const server_;
    const std::lock_guard<std::mutex> opening_lock_;
};

}  // namespace quillomar::platform
