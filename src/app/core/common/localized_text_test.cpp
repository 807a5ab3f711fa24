#include "app/core/common/localized_text.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

#include "base/environment.h"
#include "base/testing/environment.h"
#include "base/testing/temporary_folder.h"

namespace quillomar::app::testing {
namespace {

TEST(LocalizedText, UsesTheCurrentLanguage) {
    constexpr Text kCopied{u"%2 files of %1", u"%1 的 %2 个文件", u"%1 的 %2 個檔案"};
    const LocalizedText text(kCopied, {"100%2", "3"});
    set_language(Language::English);
    EXPECT_EQ(text.to_string(), "3 files of 100%2");
    set_language(Language::TraditionalChinese);
    EXPECT_EQ(text.to_string(), "100%2 的 3 個檔案");
}

TEST(LocalizedText, RemovesBidiOverridesFromNames) {
    EXPECT_EQ(LocalizedText(QStringLiteral("photo\u202Egnp.sh")).to_string(), "photognp.sh");
    const QString hebrew = QStringLiteral("\u05E9\u05DC\u05D5\u05DD");
    EXPECT_EQ(LocalizedText(hebrew).to_string(), hebrew);
}

TEST(LocalizedText, UsesTheSavedLanguageOrThatOfTheSystem) {
    const quillomar::testing::TemporaryFolder home;
    quillomar::testing::ScopedEnvironment environment;
    environment.set("HOME", home.path().string());
    environment.set("LANGUAGE", "en_GB:fr");
    const auto path = base::application_support_folder() / "locale.json";
    std::filesystem::create_directories(path.parent_path());

    const std::pair<const char*, Language> cases[] = {
        {"", Language::English},
        {R"({"locale":" zh_Hant ","more":1})", Language::TraditionalChinese},
        {R"({"locale":"zh-TW"})", Language::TraditionalChinese},
        {R"({"locale":"zh"})", Language::SimplifiedChinese},
        {R"({"locale":"fr"})", Language::English},
        {R"({"locale":" "})", Language::English},
        {R"({"locale":7})", Language::English},
    };
    for (const auto& [text, language_then] : cases) {
        std::ofstream(path, std::ios::trunc) << text;
        restore_language();
        EXPECT_EQ(language(), language_then) << text;
    }
}

}  // namespace
}  // namespace quillomar::app::testing
