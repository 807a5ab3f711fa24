#pragma once

#include <X11/Xlib.h>
#include <X11/extensions/scrnsaver.h>

namespace quillomar::testing {

/// Controls and observes the display's screen saver through a separate connection.
class ScreenSaver {
 public:
    ScreenSaver() : display_(XOpenDisplay(nullptr)) {}
    ~ScreenSaver() { XCloseDisplay(display_); }
    ScreenSaver(const ScreenSaver&) = delete;
    ScreenSaver& operator=(const ScreenSaver&) = delete;

    void start() {
        XForceScreenSaver(display_, ScreenSaverActive);
        XSync(display_, False);
    }
    bool runs() const {
        XScreenSaverInfo info{};
        XScreenSaverQueryInfo(display_, DefaultRootWindow(display_), &info);
        return info.state == ScreenSaverOn;
    }

 private:
    ::Display* display_;
};

}  // namespace quillomar::testing
