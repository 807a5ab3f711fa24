#include "app/core/connect/host_version.h"

#include <gtest/gtest.h>

namespace quillomar::app::testing {
namespace {

TEST(HostVersionWarnings, WarnOncePerDayAndHost) {
    HostVersionWarnings warnings;
    const QDate today(2027, 1, 1);
    EXPECT_TRUE(warnings.mark_host_version_warned("AB", today));
    EXPECT_FALSE(warnings.mark_host_version_warned("ab", today));
    EXPECT_TRUE(warnings.mark_host_version_warned("cd", today));
    EXPECT_TRUE(warnings.mark_host_version_warned("ab", today.addDays(1)));
}

}  // namespace
}  // namespace quillomar::app::testing
