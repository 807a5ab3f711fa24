#include "codec/encoder_threads.h"

#include <gtest/gtest.h>

namespace quillomar::codec {
namespace {

TEST(EncoderThreads, FollowTheSettingOrTheNumberOfProcessors) {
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

}  // namespace
}  // namespace quillomar::codec
