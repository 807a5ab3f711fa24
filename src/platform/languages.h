#pragma once

#include <optional>
#include <string>

namespace quillomar::platform {

/// The language that the person likes best, such as "zh_TW" or "en"; nothing when they have named none.
std::optional<std::string> preferred_language();

/// The languages that the system speaks.
enum class Language { SimplifiedChinese, TraditionalChinese, English };

/// The one for a person who likes this language best: English, unless that is Chinese, which is simplified
/// unless its script or its region says otherwise.
Language spoken_language(const std::optional<std::string>& preferred);

}  // namespace quillomar::platform
