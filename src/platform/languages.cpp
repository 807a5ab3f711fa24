#include "platform/languages.h"

#include <algorithm>
#include <vector>

#include "base/strings.h"

namespace quillomar::platform {

Language supported_language(const std::optional<std::string>& preferred) {
    using enum Language;
    std::vector<std::string> subtags(1);
    for (const char c : base::lower_case(preferred.value_or(""))) {
        if (c == '-' || c == '_') {
            subtags.emplace_back();
        } else {
            subtags.back() += c;
        }
    }
    const auto has = [&](std::string_view subtag) {
        return std::find(subtags.begin() + 1, subtags.end(), subtag) != subtags.end();
    };
    if (subtags.front() != "zh") return English;
    if (has("hant")) return TraditionalChinese;
    if (has("hans")) return SimplifiedChinese;
    return has("tw") || has("hk") || has("mo") ? TraditionalChinese : SimplifiedChinese;
}

}  // namespace quillomar::platform
