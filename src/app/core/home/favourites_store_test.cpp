#include "app/core/home/favourites_store.h"

#include <gtest/gtest.h>

#include <fstream>

#include "base/files.h"
#include "base/testing/temporary_folder.h"

namespace quillomar::app {
namespace {

using Ids = std::set<std::string>;

TEST(FavouritesStoreTest, SavesFavouritesAndMovesInvalidFilesAside) {
    const quillomar::testing::TemporaryFolder home;
    base::set_data_home(home.path());
    const auto file = base::application_support_folder() / "home-favourites.json";
    {
        FavouritesStore store;
        for (const char* id : {"b", "c", "a", "c"}) store.toggle_favourite(id);
    }
    EXPECT_EQ(base::read_text_file(file, 100), R"({"device_ids":["a","b"]})");
    EXPECT_EQ(FavouritesStore().favourites(), (Ids{"a", "b"}));

    for (const char* text : {R"({"device_ids":"a"})", "[]", ""}) {
        std::ofstream(file) << text;
        EXPECT_EQ(FavouritesStore().favourites(), Ids()) << text;
        const std::filesystem::path aside = file.string() + ".corrupt";
        EXPECT_EQ(base::read_text_file(aside, 100), text);
        std::filesystem::remove(aside);
    }
    std::ofstream(file) << R"({"version":2,"device_ids":["","a"]})";
    EXPECT_EQ(FavouritesStore().favourites(), Ids{"a"});
    base::set_data_home(std::nullopt);
}

}  // namespace
}  // namespace quillomar::app
