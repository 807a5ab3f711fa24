#include "app/ui/controls/copy_button.h"

#include <gtest/gtest.h>

#include "app/ui/testing/test_controls.h"

namespace quillomar::app::testing {
namespace {

TEST(CopyableValueRowTest, CopiesAndConfirmsItBriefly) {
    TestControls page({new CopyableValueRow("key", Text(u"Key"), "9c1b20fe")});
    auto* const button = page.findChild<CopyIconButton*>("key-copy");
    page.click("key-copy");
    EXPECT_EQ(copied_text(), "9c1b20fe");
    EXPECT_EQ(button->text(), "Copied");
    EXPECT_FALSE(button->isEnabled());
    EXPECT_TRUE(wait_until([&] { return button->isEnabled(); }));
    EXPECT_EQ(button->text(), "Copy");
}

}  // namespace
}  // namespace quillomar::app::testing
