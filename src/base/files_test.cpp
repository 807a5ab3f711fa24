#include "base/files.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include "base/stored_file.h"
#include "base/testing/temporary_folder.h"

namespace quillomar::base {
namespace {

namespace fs = std::filesystem;
using testing::TemporaryFolder;

TEST(Files, ReadingEnforcesASizeLimitAndCanRefuseSymlinks) {
    TemporaryFolder folder;
    fs::path file = folder / "file", link = folder / "link";
    ASSERT_TRUE(store_file(file, Bytes(40000, 0xFF)));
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
    ASSERT_TRUE(store_file(folder / "file", {}));
    EXPECT_EQ(create_folders(folder / "file/x").error().kind(), IoErrorKind::AlreadyExists);
}

TEST(Files, FilesThatRootCreatesForAUserBelongToThatUser) {
    if (::geteuid() != 0) GTEST_SKIP() << "requires root";
    TemporaryFolder folder;
    constexpr uid_t kUser = 1000;
    ASSERT_EQ(::chown(folder.path().c_str(), kUser, kUser), 0);
    ASSERT_TRUE(store_file(folder / "state/file", {}));
    ASSERT_TRUE(open_file(folder / "state/lock", O_RDWR | O_CREAT, 0600));
    for (const char* name : {"state", "state/file", "state/lock"}) {
        struct stat status{};
        ASSERT_EQ(::stat((folder / name).c_str(), &status), 0);
        EXPECT_EQ(status.st_uid, kUser) << name;
    }
}

}  // namespace
}  // namespace quillomar::base
