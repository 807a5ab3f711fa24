#pragma once

#include <X11/extensions/Xrandr.h>

#include <memory>

namespace quillomar::platform {

struct XrandrFreed {
    void operator()(XRRScreenResources* resources) const { XRRFreeScreenResources(resources); }
    void operator()(XRROutputInfo* output) const { XRRFreeOutputInfo(output); }
    void operator()(XRRCrtcInfo* crtc) const { XRRFreeCrtcInfo(crtc); }
    void operator()(XRRMonitorInfo* monitors) const { XRRFreeMonitors(monitors); }
};
/// What Xlib gives out of the server's displays.
template <typename T>
using Xrandr = std::unique_ptr<T, XrandrFreed>;

}  // namespace quillomar::platform
