#pragma once

#include <optional>

namespace quillomar::platform {

/// Returns true if a desktop of this user has reported to the login manager that it is locked, or
/// std::nullopt if that is unknown. Checks all sessions of the user, because this process can belong to
/// another one than the desktop, for example if it was started over SSH.
std::optional<bool> locked_by_login_manager();

}  // namespace quillomar::platform
