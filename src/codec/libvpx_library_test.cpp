/*
 * Checks the summary against fixed strings instead of the installed library: a 16-character pin is
 * cut to 12, and a missing marker is reported.
 */
#include "codec/libvpx_library.h"

#include <gtest/gtest.h>

namespace quillomar::codec {
namespace {

TEST(Libvpx, SummaryNamesThePinnedBuild) {
    EXPECT_EQ(libvpx_summary("v1.13", "--enable-pic --extra=QUILLOMAR_LIBVPX_PIN=0123456789abcdef"),
              "libvpx v1.13 (pinned build 0123456789ab)");
    EXPECT_EQ(libvpx_summary("v1.12", "--enable-pic"), "libvpx v1.12 (not the pinned Quillomar build)");
}

}  // namespace
}  // namespace quillomar::codec
