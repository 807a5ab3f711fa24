#include "base/stored_file.h"

#include "base/testing/refused_calls.h"
#include "base/testing/temporary_folder.h"

namespace quillomar::base {
namespace {

namespace fs = std::filesystem;
using testing::TemporaryFolder;

std::size_t files_in(const fs::path& folder) {
    return static_cast<std::size_t>(std::distance(fs::directory_iterator(folder), {}));
}

TEST(StoredFile, ReplacesAtomicallyAndLeavesNoTemporaryFiles) {
    TemporaryFolder folder;
    fs::path file = folder / "state.json";
    ASSERT_TRUE(store_file(file, bytes_of("first"), 0600));
    ASSERT_TRUE(store_file_without_sync(file, bytes_of("second"), 0600));
    EXPECT_EQ(read_text_file(file, 6), "second");
    ASSERT_TRUE(store_file(file, bytes_of("third"), 0600));
    EXPECT_EQ(read_text_file(file, 6), "third");
    EXPECT_EQ(fs::status(file).permissions(), fs::perms::owner_read | fs::perms::owner_write);
    EXPECT_EQ(files_in(folder.path()), 1u);

    fs::create_directory(folder / "folder");
    EXPECT_EQ(store_file(folder / "folder", bytes_of("x")).error().error.kind(), IoErrorKind::IsADirectory);
    EXPECT_EQ(store_file(file / "x", bytes_of("x")).error().step, StoreError::Step::MakeFolder);
    EXPECT_EQ(files_in(folder.path()), 2u);
}

TEST(StoredFile, NewSecretNeverReplacesAnExistingOne) {
    TemporaryFolder folder;
    for (std::string_view content : {"first", "second"}) {
        auto stored = store_new_secret(folder / "state" / "key", bytes_of(content));
        EXPECT_EQ(stored.has_value(), content == "first");
        if (!stored) {
            EXPECT_EQ(stored.error().error.kind(), IoErrorKind::AlreadyExists);
        }
    }
    EXPECT_EQ(read_text_file(folder / "state" / "key", 100), "first");
    EXPECT_EQ(files_in(folder / "state"), 1u);
    EXPECT_EQ(fs::status(folder / "state").permissions(), fs::perms::owner_all);
}

TEST(StoredFile, CreatesNewFilesOnExfat) {
    const TemporaryFolder folder;
    testing::on_exfat([&] {
        for (const std::string_view content : {"first", "second"}) {
            auto file = PendingFile::create(folder / "file", 0644).value();
            ASSERT_TRUE(write_all(file.file(), bytes_of(content)));
            EXPECT_EQ(file.publish_new_anywhere().has_value(), content == "first");
        }
    });
    EXPECT_EQ(read_text_file(folder / "file", 100), "first");
    EXPECT_EQ(files_in(folder.path()), 1u);
}

TEST(StoredFile, RemovesTemporaryFilesOfInterruptedWriters) {
    TemporaryFolder folder;
    const fs::path file = folder / "state", old = folder / ".state.tmp-0", young = folder / ".state.tmp-1";
    for (const fs::path& path : {file, old, young, folder / ".state.key.tmp-0"})
        ASSERT_TRUE(store_file(path, {}));
    fs::last_write_time(old, fs::file_time_type::clock::now() - 601s);
    EXPECT_TRUE(remove_stale_temporaries(file, 600s).empty());
    EXPECT_FALSE(fs::exists(old));
    EXPECT_TRUE(fs::exists(young));

    fs::create_directory(old);
    EXPECT_EQ(remove_stale_temporaries(file, 0s), std::vector{old.string()});
    EXPECT_FALSE(fs::exists(young));
    EXPECT_EQ(files_in(folder.path()), 3u);
    ASSERT_TRUE(store_file(young, {}));
    EXPECT_EQ(remove_all_stale_temporaries(folder.path(), 0s), std::vector{old.string()});
    EXPECT_EQ(files_in(folder.path()), 2u);
    EXPECT_EQ(remove_stale_temporaries(folder / "none" / "state", 0s),
              std::vector{"cannot list " + (folder / "none").string() + " (No such file or directory)"});
}

}  // namespace
}  // namespace quillomar::base
