#include "codec/encoder_settings.h"

#include <gtest/gtest.h>

#include <limits>

namespace quillomar::codec {
namespace {

constexpr float kNan = std::numeric_limits<float>::quiet_NaN();

TEST(EncoderSettings, DependOnSizeAndQuality) {
    struct Case {
        std::uint32_t width, height;
        float ratio;
        EncoderSettings expected;
    };
    const Case cases[] = {
        {1920, 1080, 0.67F, {670, 1389, 16, 42}}, {1920, 1080, 1.3F, {1300, 2695, 4, 38}},
        {1920, 1080, 0.8F, {800, 1658, 13, 42}},  {1280, 720, 0.1F, {100, 400, 20, 42}},
        {640, 480, 1.0F, {1000, 400, 9, 42}},     {3840, 2160, 2.0F, {2000, 15000, 4, 35}},
        {7680, 4320, 5.0F, {2000, 24000, 4, 35}}, {1024, 768, 1.2F, {1200, 960, 4, 39}},
        {1366, 768, 0.5F, {500, 550, 20, 42}},    {800, 600, kNan, {670, 335, 16, 42}},
        {2560, 1600, 0.67F, {670, 3675, 16, 42}}, {2880, 1800, 0.67F, {670, 4401, 16, 42}},
        {16, 16, 0.1F, {100, 40, 20, 42}},        {7680, 7680, 1.0F, {1000, 12000, 9, 42}},
    };
    for (const Case& c : cases) {
        EXPECT_EQ(encoder_settings_for(c.width, c.height, c.ratio), c.expected) << c.width << "x" << c.height;
    }
}

}  // namespace
}  // namespace quillomar::codec
