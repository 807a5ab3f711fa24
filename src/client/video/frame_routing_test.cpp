#include "client/video/frame_routing.h"

#include <gtest/gtest.h>

#include <thread>

namespace quillomar::client {
namespace {

using platform::PixelBuffer;

PixelBuffer picture(std::uint32_t width, std::uint32_t height, std::uint8_t colour = 1) {
    return {std::make_shared<const Bytes>(std::size_t{4} * width * height, colour), width, height};
}

/// The content of texture 5, the only one that exists.
PixelBuffer shown;
std::int32_t present(std::int64_t texture_id, const PixelBuffer* frame) {
    if (texture_id != 5) return kTextureUnknown;
    shown = *frame;
    return kTexturePresented;
}
const auto kOpen = [] { return true; };

TEST(FrameRouting, TextureReceivesFramesUntilItFails) {
    TextureSinks sinks(present);
    FrameSlots slots;
    slots.open(1);
    const auto route = [&] { return route_frame(1, picture(2, 2), sinks, slots); };
    EXPECT_EQ(route().stored_sequence, 1u);
    ASSERT_TRUE(sinks.attach_while_open(1, 5, kOpen));
    const PixelBuffer frame = picture(2, 2);
    EXPECT_TRUE(route_frame(1, frame, sinks, slots).presented);
    EXPECT_EQ(shown.bgra, frame.bgra) << "nothing is copied";

    ASSERT_TRUE(sinks.attach_while_open(1, 6, kOpen));
    for (std::uint64_t sequence : {2, 3}) {
        const RouteOutcome outcome = route();
        EXPECT_EQ(outcome.diagnostic, "texture present refused (status 1)");
        EXPECT_EQ(outcome.stored_sequence, sequence);
    }
    EXPECT_EQ(route_frame(1, {}, sinks, slots).diagnostic,
              "texture present refused (status 1); frame refused: ZeroSize");
    ASSERT_TRUE(sinks.attach_while_open(1, 5, kOpen));
    EXPECT_TRUE(route().presented);
    EXPECT_TRUE(sinks.detach(1));
    EXPECT_FALSE(sinks.detach(1));
    EXPECT_EQ(route().stored_sequence, 4u);
}

TEST(FrameRouting, OnlyOpenSessionsGetATexture) {
    TextureSinks sinks(present);
    const auto attach = [](TextureSinks& to, int times_open) {
        return to.attach_while_open(1, 5, [=]() mutable { return times_open-- > 0; }).error();
    };
    EXPECT_EQ(attach(sinks, 0), "invalid session");
    EXPECT_EQ(attach(sinks, 1), "invalid session (closed while attaching)");
    EXPECT_FALSE(sinks.detach(1));
    EXPECT_EQ(attach(TextureSinks::instance(), 2),
              "zq_vtex_present is not in this app (texture bridge missing)");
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
