#include "base/files.h"

#include <fcntl.h>
#include <sys/stat.h>

#include "base/lock_file.h"
#include "base/testing/temporary_folder.h"
#include "base/thread.h"

namespace quillomar::base {
namespace {

namespace fs = std::filesystem;
using testing::TemporaryFolder;

std::size_t files_in(const TemporaryFolder& folder) {
    return static_cast<std::size_t>(std::distance(fs::directory_iterator(folder.path()), {}));
}

TEST(Files, AReplacedFileIsWholeAndLeavesNothingBeside) {
    TemporaryFolder folder;
    fs::path file = folder / "state.json";
    ASSERT_TRUE(replace_file(file, bytes_of("first"), 0600));
    ASSERT_TRUE(replace_file(file, bytes_of("second"), 0600));
    EXPECT_EQ(read_text_file(file, 6), "second");
    EXPECT_EQ(fs::status(file).permissions(), fs::perms::owner_read | fs::perms::owner_write);
    EXPECT_EQ(files_in(folder), 1u);

    fs::create_directory(folder / "folder");
    EXPECT_EQ(replace_file(folder / "folder", bytes_of("x")).error().kind(), IoErrorKind::IsADirectory);
    EXPECT_EQ(replace_file(folder / "none/x", bytes_of("x")).error().kind(), IoErrorKind::NotFound);
    EXPECT_EQ(files_in(folder), 2u);
}

TEST(Files, ANewFileNeverReplacesAnother) {
    TemporaryFolder folder;
    for (std::string_view content : {"first", "second"}) {
        auto pending = PendingFile::create(folder / "key", 0600);
        ASSERT_TRUE(write_all(pending->file(), bytes_of(content)));
        EXPECT_EQ(pending->publish_new().has_value(), content == "first");
    }
    EXPECT_EQ(read_text_file(folder / "key", 100), "first");
    EXPECT_EQ(files_in(folder), 1u);
}

TEST(Files, ReadingHasALimitAndCanRefuseLinks) {
    TemporaryFolder folder;
    fs::path file = folder / "file", link = folder / "link";
    ASSERT_TRUE(replace_file(file, Bytes(40000, 0xFF)));
    fs::create_symlink(file, link);
    EXPECT_EQ(read_file(link, 40000).value().size(), 40000u);
    EXPECT_EQ(read_file(file, 39999).error().kind(), IoErrorKind::FileTooLarge);
    EXPECT_EQ(read_text_file(file, 40000).error().message(), "stream did not contain valid UTF-8");
    EXPECT_EQ(open_file(link, O_RDONLY | O_NOFOLLOW).error().kind(), IoErrorKind::FilesystemLoop);
}

TEST(Files, CreatesMissingFolders) {
    TemporaryFolder folder;
    ASSERT_TRUE(create_folders(folder / "a/b/c/", 0700));
    EXPECT_EQ(fs::status(folder / "a/b").permissions(), fs::perms::owner_all);
    EXPECT_TRUE(create_folders(folder / "a/b/c"));
    ASSERT_TRUE(replace_file(folder / "file", {}));
    EXPECT_EQ(create_folders(folder / "file/x").error().kind(), IoErrorKind::AlreadyExists);
}

TEST(AdvisoryLock, IsHeldByOneAtATime) {
    TemporaryFolder folder;
    fs::path path = folder / "lock";
    std::optional held = AdvisoryLock::acquire(path, 0s);
    ASSERT_TRUE(held->has_value());
    EXPECT_EQ(debug(AdvisoryLock::acquire(path, 60ms).error()), "Busy");
    auto releasing = Thread::start("release", [&] {
        std::this_thread::sleep_for(20ms);
        held.reset();
    });
    EXPECT_TRUE(AdvisoryLock::acquire(path, 10s));
    EXPECT_TRUE(
        std::holds_alternative<AdvisoryLock::OpenFailed>(AdvisoryLock::acquire(path / "x", 0s).error()));
}

TEST(LockFile, IsRemovedByItsHolderOnly) {
    TemporaryFolder folder;
    fs::path path = folder / "lock";
    {
        auto held = LockFile::create(path, 0600);
        ASSERT_TRUE(held);
        EXPECT_EQ(LockFile::create(path, 0600).error().kind(), IoErrorKind::AlreadyExists);
    }
    EXPECT_FALSE(fs::exists(path));

    std::optional stale = LockFile::create(path, 0600);
    fs::remove(path);
    auto next = LockFile::create(path, 0600);
    stale.reset();
    EXPECT_TRUE(fs::exists(path));
}

}  // namespace
}  // namespace quillomar::base
