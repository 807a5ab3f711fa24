#pragma once

#include <X11/Xlib.h>
#include <X11/extensions/Xrandr.h>
#include <unistd.h>

#include <string>

namespace quillomar::testing {

/// Adds a mode to the virtual display. It must not be larger than the original one.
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

/// Splits the virtual display into two monitors of the same size. The main one is on the right or on the
/// left.
inline void split_display(bool main_on_the_right) {
    ::Display* display = XOpenDisplay(nullptr);
    const Window root = DefaultRootWindow(display);
    XRRScreenResources* screen = XRRGetScreenResources(display, root);
    const int half = DisplayWidth(display, 0) / 2;
    int before = 0;
    XRRMonitorInfo* monitors = XRRGetMonitors(display, root, True, &before);
    for (int i = 0; before > 1 && i < before; ++i) XRRDeleteMonitor(display, root, monitors[i].name);
    XRRFreeMonitors(monitors);
    for (const bool main : {true, false}) {
        XRRMonitorInfo* monitor = XRRAllocateMonitor(display, main ? 1 : 0);
        monitor->name = XInternAtom(display, main ? "main" : "second", False);
        monitor->primary = main;
        monitor->x = main == main_on_the_right ? half : 0;
        monitor->y = 0;
        monitor->width = half;
        monitor->height = DisplayHeight(display, 0);
        if (main) monitor->outputs[0] = screen->outputs[0];
        XRRSetMonitor(display, root, monitor);
        XRRFreeMonitors(monitor);
    }
    XRRFreeScreenResources(screen);
    XCloseDisplay(display);
}

/// Turns the virtual display off and on again, as real displays do when their mode changes.
inline void blink_display() {
    ::Display* display = XOpenDisplay(nullptr);
    XRRScreenResources* screen = XRRGetScreenResources(display, DefaultRootWindow(display));
    const RRCrtc view = screen->crtcs[0];
    XRRCrtcInfo* lit = XRRGetCrtcInfo(display, screen, view);
    XRRSetCrtcConfig(display, screen, view, CurrentTime, 0, 0, None, RR_Rotate_0, nullptr, 0);
    XSync(display, False);
    ::usleep(100'000);
    XRRSetCrtcConfig(display, screen, view, CurrentTime, lit->x, lit->y, lit->mode, lit->rotation,
                     lit->outputs, lit->noutput);
    XRRFreeCrtcInfo(lit);
    XRRFreeScreenResources(screen);
    XCloseDisplay(display);
}

}  // namespace quillomar::testing
