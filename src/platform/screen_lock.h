#pragma once

#include <optional>

namespace quillomar::platform {

/// Returns true if the screen is locked, or std::nullopt if that is unknown.
std::optional<bool> screen_locked();

/// Returns true if the desktop locks the screen by switching to the login screen, as light-locker does.
/// Controllers can't see that, so they can't unlock the screen.
bool locks_with_login_screen();

}  // namespace quillomar::platform
