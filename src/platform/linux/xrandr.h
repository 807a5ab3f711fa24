#pragma once

#include <X11/extensions/Xrandr.h>

#include <memory>

namespace quillomar::platform {

struct XrandrDeleter {
    void operator()(XRRScreenResources* resources) const { XRRFreeScreenResources(resources); }
    void operator()(XRROutputInfo* output) const { XRRFreeOutputInfo(output); }
    void operator()(XRRCrtcInfo* crtc) const { XRRFreeCrtcInfo(crtc); }
    void operator()(XRRMonitorInfo* monitors) const { XRRFreeMonitors(monitors); }
};
/// A pointer to data from the XRandR functions, which frees it.
template <typename T>
using Xrandr = std::unique_ptr<T, XrandrDeleter>;

}  // namespace quillomar::platform
