#include "base/secret_file.h"

#include <sys/stat.h>

#include <fstream>

#include "base/testing/temporary_folder.h"

namespace quillomar::base {
namespace {

namespace fs = std::filesystem;

constexpr fs::perms kOwnerOnly = fs::perms::owner_read | fs::perms::owner_write;

TEST(SecretFile, IsCreatedExclusivelyWithOwnerOnlyPermissions) {
    testing::TemporaryFolder folder;
    mode_t mask = ::umask(0);
    EXPECT_TRUE(create_new_secret_file(folder / "key"));
    ::umask(mask);
    EXPECT_EQ(fs::status(folder / "key").permissions(), kOwnerOnly);
    EXPECT_EQ(create_new_secret_file(folder / "key").error(), IoError::os(EEXIST));

    IoError error = create_new_secret_file(folder / "missing" / "key").error();
    EXPECT_EQ(error.kind(), IoErrorKind::NotFound);
    EXPECT_TRUE(
        error.message().starts_with("cannot create secret file " + (folder / "missing" / "key").string()));
}

TEST(SecretFile, LoadingRestrictsThePermissionsToTheOwner) {
    testing::TemporaryFolder folder;
    std::ofstream(folder / "key") << "secret";
    fs::permissions(folder / "key", fs::perms(0644));
    repair_secret_file_on_load(folder / "key", "identity key");
    EXPECT_EQ(fs::status(folder / "key").permissions(), kOwnerOnly);

    auto warning = [&] {
        ::testing::internal::CaptureStderr();
        repair_secret_file_on_load(folder / "gone", "trust state");
        return ::testing::internal::GetCapturedStderr();
    };
    EXPECT_TRUE(warning().starts_with("[identity] WARNING: could not restrict access to trust state file "));
    EXPECT_EQ(warning(), "");
}

}  // namespace
}  // namespace quillomar::base
