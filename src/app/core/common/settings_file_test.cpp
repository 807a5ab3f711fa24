#include "app/core/common/settings_file.h"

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

TEST(SettingsFile, KeepsWhatWasSetAndPutsAsideWhatMakesNoSense) {
    const quillomar::testing::TemporaryFolder home;
    quillomar::testing::ScopedEnvironment environment;
    environment.set("HOME", home.path().string());
    const auto path = base::application_support_folder() / "shelf.json";

    SettingsFile<Shelf> first("shelf.json");
    EXPECT_EQ(first.get().books, std::vector<std::string>{"Emma"});
    EXPECT_FALSE(std::filesystem::exists(path));
    first.set({{"Persuasion"}});
    EXPECT_EQ(SettingsFile<Shelf>("shelf.json").get().books, std::vector<std::string>{"Persuasion"});

    for (const std::string text : {"", "[[\"Emma\"]]", "{\"books\":7}", "{\"books\":[\"Em", "\xff"}) {
        std::ofstream(path, std::ios::trunc) << text;
        SettingsFile<Shelf> file("shelf.json");
        EXPECT_EQ(file.get(), Shelf{}) << text;
        EXPECT_FALSE(std::filesystem::exists(path)) << text;
        EXPECT_EQ(text_of(*base::read_file(path.string() + ".corrupt", 100)), text);
    }
}

}  // namespace
}  // namespace quillomar::app::testing
