#include <gtest/gtest.h>

#include "app/core/testing/test_clipboard.h"

namespace quillomar::app::testing {
namespace {

TEST(SystemClipboardTest, DetectsThatTheCopiedTextWasReplaced) {
    TestClipboard clipboard;
    copy_text("384 192 07");
    EXPECT_EQ(copied_text(), "384 192 07");
    EXPECT_EQ(last_copied_text(), "384 192 07");
    clipboard.copy("from elsewhere");
    EXPECT_EQ(last_copied_text(), "");
    clipboard.refuses = true;
    copy_text("too late");
    EXPECT_EQ(copied_text(), "from elsewhere");
    EXPECT_EQ(last_copied_text(), "");
}

TEST(SystemClipboardTest, MarksCopiedSecrets) {
    TestClipboard clipboard;
    keep_secret_local("first code\nsecond code");
    copy_text("second code");
    EXPECT_TRUE(clipboard.has_secret());
    copy_text("384 192 07");
    EXPECT_FALSE(clipboard.has_secret());
}

}  // namespace
}  // namespace quillomar::app::testing
