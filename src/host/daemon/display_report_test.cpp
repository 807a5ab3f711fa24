#include "host/daemon/display_report.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace quillomar::host {
namespace {

using ::testing::HasSubstr;

TEST(DisplayReport, DistinguishesRealDisplaysFromPlaceholders) {
    const platform::DisplayHardware headless{.number = 1,
                                             .width_mm = 677.25,
                                             .height_mm = 381,
                                             .pixel_width = 1920,
                                             .pixel_height = 1080,
                                             .modes = 1};
    auto unknown = headless;
    unknown.width_mm = 0;
    auto monitor = headless;
    monitor.width_mm = 600;
    auto named = headless;
    named.serial = 0x1F;
    auto builtin = headless;
    builtin.builtin = true;
    struct Case {
        platform::DisplayHardware display;
        const char* verdict;
    };
    for (const Case& c :
         {Case{headless, "edid=false placeholder=true"}, Case{unknown, "edid=false placeholder=true"},
          Case{monitor, "edid=true placeholder=false"}, Case{named, "edid=false placeholder=false"},
          Case{builtin, "edid=false placeholder=false"}}) {
        EXPECT_THAT(display_report({{c.display}}), HasSubstr(c.verdict));
    }
    EXPECT_EQ(display_report({{named}}),
              "== quillomar-host display-report ==\n"
              "display 1: 1920x1080px 677x381mm vendor=0x0 model=0x0 serial=0x1f modes=1 builtin=false "
              "active=false "
              "online=true asleep=false main=false edid=false placeholder=false\n"
              "-- 1 display(s), 0 classified as placeholder --\n");
    EXPECT_EQ(display_report({}), "display-report: no displays reported (this is itself worth knowing)\n");
}

}  // namespace
}  // namespace quillomar::host
