#include "app/ui/controls/list_row.h"

#include <gtest/gtest.h>

#include <QSignalSpy>

#include "app/ui/controls/containers.h"
#include "app/ui/testing/test_controls.h"

namespace quillomar::app::testing {
namespace {

TEST(MacListRowTest, IsClickableOnlyIfItHasAnAction) {
    auto* const quiet = new MacListRow("quiet", Text(u"Connect"));
    auto* const row = new MacListRow("row", Text(u"Connect"), nullptr, nullptr, MacListRow::RowAction::Press);
    TestControls page({new GroupedSection(Text(u"Account"), {quiet, row})});
    QSignalSpy quiet_clicks(quiet, &MacListRow::clicked);
    QSignalSpy clicks(row, &MacListRow::clicked);
    page.click("quiet");
    page.click("row");
    EXPECT_EQ(quiet_clicks.size(), 0);
    EXPECT_EQ(clicks.size(), 1);
}

}  // namespace
}  // namespace quillomar::app::testing
