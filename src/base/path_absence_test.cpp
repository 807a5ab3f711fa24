/*
 * Builds a folder with a file and several kinds of symlinks, and compares the answer of
 * check_path_absent() for paths in it with a table.
 */
#include "base/path_absence.h"

#include "base/stored_file.h"
#include "base/testing/temporary_folder.h"

namespace quillomar::base {
namespace {

TEST(PathAbsence, UncertaintyIsAnError) {
    testing::TemporaryFolder folder;
    std::string root = folder.path().string();
    ASSERT_TRUE(store_file(folder / "file", {}));
    std::filesystem::create_symlink(folder / "file", folder / "link");
    std::filesystem::create_symlink(folder.path(), folder / "folder-link");
    std::filesystem::create_symlink(folder / "gone", folder / "dangling");
    // A link to itself can't be resolved, which gives the error for too many levels.
    std::filesystem::create_symlink(folder / "loop", folder / "loop");

    struct Case {
        std::string path;
        // Holds either the answer or the full error text, so that the comparison covers the
        // wording too.
        std::expected<bool, std::string> absent;
    };
    const Case cases[] = {
        {"/file", false},
        {"/link", false},
        {"/missing", true},
        {"/a/b/missing", true},
        {"/folder-link/missing", true},
        {"/dangling", std::unexpected(root + "/dangling is a dangling symlink (its target is missing)")},
        {"/dangling/a/key", std::unexpected(root + "/dangling/a/key is under " + root +
                                            "/dangling, a dangling symlink (its target is missing)")},
        {"/file/key",
         std::unexpected("cannot tell whether " + root + "/file/key exists: Not a directory (os error 20)")},
        {"/loop", std::unexpected("cannot tell whether " + root +
                                  "/loop exists: Too many levels of symbolic links (os error 40)")},
    };
    for (const Case& c : cases) EXPECT_EQ(check_path_absent(root + c.path), c.absent) << c.path;
    // A relative path is allowed, and a missing parent folder means that the path is absent, as
    // with /a/b/missing above.
    EXPECT_EQ(check_path_absent("no-such-folder/key"), true);
}

}  // namespace
}  // namespace quillomar::base
