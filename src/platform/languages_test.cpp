#include "platform/languages.h"

#include <gtest/gtest.h>

namespace quillomar::platform {
namespace {

using enum Language;

TEST(Languages, SelectsTheUsersMostPreferredSupportedLanguage) {
    const std::pair<const char*, Language> cases[] = {
        {"zh-Hant-TW", TraditionalChinese},
        {"zh_TW", TraditionalChinese},
        {"zh-HK", TraditionalChinese},
        {"ZH_mo", TraditionalChinese},
        {"zh-Hans-HK", SimplifiedChinese},
        {"zh", SimplifiedChinese},
        {"fr_FR", English},
        {"en_GB", English},
        {"tw", English},
    };
    for (const auto& [preferred, language] : cases)
        EXPECT_EQ(supported_language(preferred), language) << preferred;
    EXPECT_EQ(supported_language(std::nullopt), English);
}

}  // namespace
}  // namespace quillomar::platform
