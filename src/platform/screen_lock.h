#pragma once

#include <optional>

namespace quillomar::platform {

/// Returns true if the screen is locked, or std::nullopt if that is unknown.
std::optional<bool> screen_locked();

}  // namespace quillomar::platform
