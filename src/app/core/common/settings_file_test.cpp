#include "app/core/common/settings_file.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <fstream>

#include "base/files.h"
#include "base/testing/environment.h"
#include "base/testing/temporary_folder.h"

namespace quillomar::app::testing {
namespace {

struct Shelf {
    std::vector<std::string> books = {"Emma"};
    JSON_RECORD(Shelf, books)
};

TEST(SettingsFile, SavesValuesAndMovesInvalidFilesAside) {
    const quillomar::testing::TemporaryFolder home;
    quillomar::testing::ScopedEnvironment environment;
    environment.set("HOME", home.path().string());
    const auto path = base::application_support_folder() / "shelf.json";

    {
        SettingsFile<Shelf> first("shelf.json");
        EXPECT_EQ(first.get().books, std::vector<std::string>{"Emma"});
        EXPECT_FALSE(std::filesystem::exists(path));
        first.set({{"Persuasion"}});
    }
    EXPECT_EQ(SettingsFile<Shelf>("shelf.json").get().books, std::vector<std::string>{"Persuasion"});

    std::string aside = path.string() + ".corrupt";
    int copies = 1;
    for (const std::string text : {"", "[[\"Emma\"]]", "{\"books\":7}", "{\"books\":[\"Em", "\xff"}) {
        std::ofstream(path, std::ios::trunc) << text;
        SettingsFile<Shelf> file("shelf.json");
        EXPECT_EQ(file.get(), Shelf{}) << text;
        EXPECT_FALSE(std::filesystem::exists(path)) << text;
        EXPECT_EQ(text_of(*base::read_file(aside, 100)), text);
        aside = fmt::format("{}.corrupt-{}", path.string(), ++copies);
    }
}

TEST(SettingsFile, DoesntOverwriteAnUnreadableFile) {
    const quillomar::testing::TemporaryFolder home;
    quillomar::testing::ScopedEnvironment environment;
    environment.set("HOME", home.path().string());
    const auto path = base::application_support_folder() / "shelf.json";
    std::filesystem::create_directories(path.parent_path());
    std::filesystem::create_symlink("shelf.json", path);  // reading it fails with ELOOP
    {
        SettingsFile<Shelf> file("shelf.json");
        file.set({{"Persuasion"}});
        EXPECT_EQ(file.get().books, std::vector<std::string>{"Persuasion"});
    }
    EXPECT_TRUE(std::filesystem::is_symlink(std::filesystem::symlink_status(path)));
}

}  // namespace
}  // namespace quillomar::app::testing
