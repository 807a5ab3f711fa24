#include "app/ui/controls/selectable_text.h"

#include <gtest/gtest.h>

#include "app/ui/testing/test_controls.h"

namespace quillomar::app::testing {
namespace {

TEST(SelectableTextTest, IsCopiedByShortcutAndByMenu) {
    auto* const text = new SelectableText("details", Text(u"Connect"), kMono, "one\ntwo");
    TestControls page({text});
    QTest::keySequence(text, QKeySequence::SelectAll);
    QTest::keySequence(text, QKeySequence::Copy);
    EXPECT_EQ(copied_text(), "one\ntwo");

    copy_text({});
    QContextMenuEvent event(QContextMenuEvent::Mouse, {5, 5}, text->mapToGlobal(QPoint(5, 5)));
    QCoreApplication::sendEvent(text->viewport(), &event);
    page.process_pending_events();
    page.click("menu-0");
    EXPECT_EQ(copied_text(), "one\ntwo");
}

}  // namespace
}  // namespace quillomar::app::testing
