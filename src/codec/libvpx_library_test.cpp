#include "codec/libvpx_library.h"

#include <gtest/gtest.h>

namespace quillomar::codec {
namespace {

TEST(Libvpx, ThreadsFollowTheSettingElseTheProcessors) {
    struct Case {
        std::optional<std::string_view> setting;
        std::uint32_t processors, expected;
    };
    const Case cases[] = {
        {"+8", 6, 8}, {" 12 ", 6, 12}, {"64", 6, 64}, {"0", 6, 2}, {"65", 6, 2},
        {"-3", 6, 2}, {"abc", 6, 2},   {"+", 6, 2},   {"", 6, 2},  {{}, 10, 4},
        {{}, 12, 4},  {{}, 20, 8},     {{}, 64, 16},  {{}, 1, 2},  {{}, 0, 2},
    };
    for (const Case& c : cases) {
        EXPECT_EQ(encoder_threads(c.setting, c.processors), c.expected)
            << c.setting.value_or("unset") << " with " << c.processors;
    }
}

TEST(Libvpx, SummaryNamesThePinnedBuild) {
    EXPECT_EQ(libvpx_summary("v1.13", "--enable-pic --extra=QUILLOMAR_LIBVPX_PIN=0123456789abcdef"),
              "libvpx v1.13 (pinned build 0123456789ab)");
    EXPECT_EQ(libvpx_summary("v1.12", "--enable-pic"), "libvpx v1.12 (not the pinned Quillomar build)");
}

}  // namespace
}  // namespace quillomar::codec
