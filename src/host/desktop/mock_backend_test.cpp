#include "host/desktop/mock_backend.h"

#include <gtest/gtest.h>

namespace quillomar::host {
namespace {

TEST(MockBackend, FillsEachFrameWithItsNumber) {
    MockBackend backend;
    auto stream =
        backend.start_video({"mock-display-0"}, {.width = 4, .height = 2, .include_cursor = true}).value();
    for (std::uint32_t number = 1; number <= 257; ++number) {
        const CapturedFrame frame = stream->next_frame().value();
        ASSERT_EQ(*frame.pixels, Bytes(32, static_cast<std::uint8_t>(number)));
        ASSERT_EQ(frame.captured_at_us, number * 33333u);
        ASSERT_EQ(frame.cursor_position, std::pair(100, 100));
    }
    ASSERT_TRUE(stream->set_resolution(8, 8));
    EXPECT_EQ(stream->next_frame()->pixels->size(), 256u);
    EXPECT_EQ(stream->stats().frames_delivered, 258u);
}

TEST(MockBackend, CapturesSilence) {
    MockBackend backend;
    auto stream = backend.start_audio({"mock-audio-0"}, {}).value();
    for (std::uint64_t captured_at_us : {1000u, 2000u}) {
        const AudioChunk chunk = stream->next_chunk().value();
        EXPECT_EQ(std::get<std::vector<float>>(chunk.samples), std::vector<float>(960));
        EXPECT_EQ(chunk.captured_at_us, captured_at_us);
    }
}

TEST(MockBackend, RecordsInput) {
    MockBackend backend;
    ASSERT_TRUE(backend.move_pointer(5, 7));
    ASSERT_TRUE(backend.keyboard({.usage = 4, .down = true}));
    ASSERT_TRUE(backend.touch({.contact_id = 3}));
    const MockBackend::State state = backend.state();
    EXPECT_EQ(base::debug(state.mouse),
              "[MouseInjection { x: 5, y: 7, wheel_vertical: 0, wheel_horizontal: 0, buttons: 0 }]");
    EXPECT_EQ(state.keys.at(0).usage, 4);
    EXPECT_EQ(state.touches.at(0).contact_id, 3u);
}

TEST(MockBackend, RefusesWhatIsNotPermittedOrDoesntExist) {
    auto error = [](const auto& result) { return base::debug(result.error()); };
    MockBackend open;
    EXPECT_EQ(error(open.start_video({"mock-display-9"}, {})),
              "DeviceUnavailable { detail: \"unknown display id mock-display-9\" }");
    EXPECT_EQ(error(open.start_audio({"x"}, {})), "DeviceUnavailable { detail: \"unknown audio device x\" }");

    MockBackend closed({.displays = open.state().displays, .audio_inputs = {}, .granted = {}});
    EXPECT_EQ(error(closed.start_video({"mock-display-0"}, {})), "PermissionDenied { resource: Screen }");
    EXPECT_EQ(error(closed.start_audio({"x"}, {})), "PermissionDenied { resource: Audio }");
    EXPECT_EQ(error(closed.scroll({})), "PermissionDenied { resource: InputInject }");
}

}  // namespace
}  // namespace quillomar::host
