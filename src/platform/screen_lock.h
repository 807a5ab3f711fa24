#pragma once

#include <optional>

namespace quillomar::platform {

/// Whether the person at this computer must unlock the screen first; nothing when nobody can tell.
std::optional<bool> screen_locked();

}  // namespace quillomar::platform
