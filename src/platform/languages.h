#pragma once

#include <optional>
#include <string>

namespace quillomar::platform {

/// The language that the person likes best, such as "zh_TW" or "en"; nothing when they have named none.
std::optional<std::string> preferred_language();

}  // namespace quillomar::platform
