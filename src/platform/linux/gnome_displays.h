#pragma once

#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "base/result.h"
#include "platform/linux/bus.h"
#include "platform/screens.h"

namespace quillomar::platform {

inline constexpr BusObject kGnomeDisplayConfig{
    "org.gnome.Mutter.DisplayConfig", "/org/gnome/Mutter/DisplayConfig", "org.gnome.Mutter.DisplayConfig"};

struct GnomeDisplay {
    Display display;
    std::string connector;

    /// Returns the number of pixels per point.
    double scale() const { return static_cast<double>(display.pixel_width) / display.width; }
    bool operator==(const GnomeDisplay&) const = default;
};

/// Returns all displays, starting with the primary one. Waits for GNOME, which can be busy for seconds.
std::expected<std::vector<GnomeDisplay>, CaptureError> gnome_displays();

/// Keeps track of the displays for threads that a busy GNOME must not hold up. Thread-safe.
class GnomeDisplayWatch {
 public:
    GnomeDisplayWatch() = default;
    GnomeDisplayWatch(const GnomeDisplayWatch&) = delete;
    GnomeDisplayWatch& operator=(const GnomeDisplayWatch&) = delete;

    /// Like gnome_displays(), but only the first call blocks until GNOME answers. After a change, calls block
    /// for up to 100 ms, and return the previous displays until GNOME has answered.
    std::expected<std::vector<GnomeDisplay>, CaptureError> displays();

 private:
    bool connect();

    std::mutex lock_;  ///< guards the fields below
    std::optional<Bus> bus_;
    std::unique_ptr<PendingCall> request_;
    std::optional<std::vector<GnomeDisplay>> displays_;
    bool changed_ = false;
};

}  // namespace quillomar::platform
