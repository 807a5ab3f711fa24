#pragma once

#include <memory>
#include <mutex>
#include <vector>

#include "base/guarded.h"
#include "platform/desktop.h"
#include "platform/linux/gnome_session.h"

namespace quillomar::platform {

/// The sessions that the captures keep open. There is one per display. Thread-safe.
class GnomeSessions {
 public:
    /// Starts a session for the display, unless there is one.
    std::expected<std::shared_ptr<GnomeSession>, CaptureError> open(std::uint32_t display,
                                                                    std::uint32_t frame_rate);
    /// Returns the newest session, for input. Returns nullptr if no display is being captured. Doesn't block.
    std::shared_ptr<GnomeSession> newest();

 private:
    std::mutex opening_lock_;
    base::Guarded<std::vector<std::weak_ptr<GnomeSession>>> sessions_;  ///< newest last
};

/// Captures and controls GNOME on Wayland.
Desktop gnome_desktop();

}  // namespace quillomar::platform
