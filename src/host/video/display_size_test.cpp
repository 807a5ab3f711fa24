#include "host/video/display_size.h"

#include <gtest/gtest.h>

#include "base/testing/environment.h"
#include "host/desktop/mock_backend.h"

namespace quillomar::host {
namespace {

TEST(PrimaryDisplayGeometry, FitsTheLimitsOfTheEncoder) {
    auto geometry = [](std::uint32_t width, std::uint32_t height) {
        MockBackend::State state = MockBackend().state();
        state.displays[0].pixel_width = width;
        state.displays[0].pixel_height = height;
        state.displays[0].height = 0;
        state.displays[0].x = 1280;
        state.displays[0].y = 24;
        MockBackend backend(state);
        return primary_display_geometry(backend).value();
    };
    EXPECT_EQ(geometry(3839, 2159).encode, (codec::Size{3840, 2160}));
    EXPECT_EQ(geometry(9000, 10).encode, (codec::Size{7680, 16}));
    EXPECT_EQ(geometry(100, 100).area, (protocol::DisplayRect{1280, 24, 1920, 1}));
    MockBackend none(MockBackend::State{.displays = {}, .audio_inputs = {}, .granted = {}});
    EXPECT_FALSE(primary_display_geometry(none));
}

TEST(InitialMaxLongEdge, ComesFromTheEnvironment) {
    const std::pair<const char*, std::uint32_t> edges[] = {{"+1920", 1920}, {"16", 16},   {"7680", 7680},
                                                           {" 1920", 2560}, {"15", 2560}, {"7681", 2560},
                                                           {"-5", 2560},    {"", 2560}};
    testing::ScopedEnvironment environment;
    for (const auto& [text, edge] : edges) {
        environment.set("QUILLOMAR_VIDEO_INITIAL_MAX_LONG_EDGE", text);
        EXPECT_EQ(initial_max_long_edge(), edge) << text;
    }
}

}  // namespace
}  // namespace quillomar::host
