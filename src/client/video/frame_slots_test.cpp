#include "client/video/frame_slots.h"

#include <gtest/gtest.h>

#include "client/video/frame_routing.h"

namespace quillomar::client {
namespace {

using platform::PixelBuffer;

PixelBuffer picture(std::uint32_t width, std::uint32_t height, std::uint8_t colour = 1) {
    return {std::make_shared<const Bytes>(std::size_t{4} * width * height, colour), width, height};
}

TEST(FrameSlots, LendOneFramePerSessionAtATime) {
    LentFrameInfo frame{};
    constexpr std::int64_t kSession = 77;
    EXPECT_EQ(quillomar_frame_acquire(kSession, nullptr), -1);
    EXPECT_EQ(quillomar_frame_acquire(kSession, &frame), 3);
    EXPECT_EQ(route_frame(kSession, picture(1, 1)).stored_sequence, 0u);
    session_opened(kSession);
    EXPECT_EQ(quillomar_frame_acquire(kSession, &frame), 1);
    route_frame(kSession, picture(3, 2, 7));
    route_frame(kSession, picture(3, 2, 8));
    EXPECT_EQ(quillomar_frame_acquire(kSession, &frame), 0);
    EXPECT_EQ(frame.sequence, 2u);
    EXPECT_EQ(frame.length, 24u);
    EXPECT_EQ(frame.stride, 12u);

    route_frame(kSession, picture(3, 2, 9));
    const std::uint64_t first = frame.lease_key;
    EXPECT_EQ(quillomar_frame_acquire(kSession, &frame), 2);
    EXPECT_EQ(quillomar_frame_release(kSession + 1, first), 4);
    EXPECT_EQ(frame.data[23], 8) << "a lent frame doesn't change";
    EXPECT_EQ(quillomar_frame_release(kSession, first), 0);
    EXPECT_EQ(quillomar_frame_release(kSession, first), 4);
    EXPECT_EQ(quillomar_frame_acquire(kSession, &frame), 0);
    session_closed(kSession);
    EXPECT_EQ(frame.data[23], 9) << "the frame outlives its session";
    EXPECT_EQ(quillomar_frame_release(kSession, frame.lease_key), 0);
    EXPECT_EQ(quillomar_frame_acquire(kSession, &frame), 3) << "nothing remains of the session";
}

TEST(FrameSlots, RejectInvalidFrames) {
    FrameSlots slots;
    EXPECT_EQ(slots.store(1, picture(16385, 1)).error(), FrameRejected::TooLarge);
    PixelBuffer short_one = picture(2, 2);
    short_one.height = 3;
    EXPECT_EQ(slots.store(1, short_one).error(), FrameRejected::LengthMismatch);
    EXPECT_EQ(slots.store(1, {nullptr, 2, 2}).error(), FrameRejected::LengthMismatch);
}

}  // namespace
}  // namespace quillomar::client
