#pragma once

#include <memory>
#include <mutex>

#include "base/guarded.h"
#include "platform/desktop.h"
#include "platform/linux/gnome_session.h"

namespace quillomar::platform {

/// The session that all parts of the desktop share. The captures keep it open. Thread-safe.
class SharedGnomeSession {
 public:
    /// Starts a session, unless there is one.
    std::expected<std::shared_ptr<GnomeSession>, CaptureError> open();
    /// Returns nullptr if no display is being captured. Doesn't block.
    std::shared_ptr<GnomeSession> current() { return session_.get().lock(); }

 private:
    std::mutex opening_lock_;
    base::Guarded<std::weak_ptr<GnomeSession>> session_;
};

/// Captures and controls GNOME on Wayland.
Desktop gnome_desktop();

}  // namespace quillomar::platform
