#pragma once

#include <X11/Xlib.h>
#include <X11/extensions/Xrandr.h>

#include <string>

namespace quillomar::testing {

/// Gives the virtual display one more mode that it can be switched to, no larger than its first.
inline void add_display_mode(unsigned width, unsigned height) {
    ::Display* display = XOpenDisplay(nullptr);
    const Window root = DefaultRootWindow(display);
    std::string name = std::to_string(width) + "x" + std::to_string(height);
    XRRModeInfo mode{};
    mode.width = mode.hTotal = width;
    mode.height = mode.vTotal = height;
    mode.name = name.data();
    mode.nameLength = static_cast<unsigned>(name.size());
    XRRScreenResources* screen = XRRGetScreenResources(display, root);
    XRRAddOutputMode(display, screen->outputs[0], XRRCreateMode(display, root, &mode));
    XRRFreeScreenResources(screen);
    XCloseDisplay(display);
}

}  // namespace quillomar::testing
