#pragma once

#include <optional>

namespace quillomar::platform {

/// Returns the state that the desktop has reported to the login manager, or std::nullopt if it is unknown.
std::optional<bool> locked_by_login_manager();

}  // namespace quillomar::platform
