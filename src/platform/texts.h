#pragma once

#include <fmt/format.h>

#include <utility>

#include "platform/languages.h"

/// Translated messages for programs without a window.
namespace quillomar::platform {

/// A message in three languages, for tables of constants. Each {} is replaced by a value:
///
///     constexpr Text kNoHome{"HOME is not set", "未设置 HOME 环境变量", "未設定 HOME 環境變數"};
struct Text {
    const char* english;
    const char* simplified;
    const char* traditional;

    constexpr const char* in(Language language) const {
        switch (language) {
            case Language::English: return english;
            case Language::SimplifiedChinese: return simplified;
            case Language::TraditionalChinese: return traditional;
        }
        std::unreachable();
    }
};

template <typename... Values>
std::string localize_in(Language language, const Text& text, const Values&... values) {
    return fmt::format(fmt::runtime(text.in(language)), values...);
}
/// Returns the message in the language of the environment.
template <typename... Values>
std::string localize(const Text& text, const Values&... values) {
    return localize_in(supported_language(preferred_language()), text, values...);
}

}  // namespace quillomar::platform
