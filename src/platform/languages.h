#pragma once

#include <optional>
#include <string>

namespace quillomar::platform {

/// Returns the user's preferred language, such as "zh_TW" or "en", or std::nullopt if none is set.
std::optional<std::string> preferred_language();

/// The languages of the user interface.
enum class Language { SimplifiedChinese, TraditionalChinese, English };

/// Returns the best supported language for this preference. Chinese is simplified, unless the script or
/// region indicates traditional Chinese. All other languages result in English.
Language supported_language(const std::optional<std::string>& preferred);

}  // namespace quillomar::platform
