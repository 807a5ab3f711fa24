#include "client/video/frame_routing.h"

#include <gtest/gtest.h>

namespace quillomar::client {
namespace {

using platform::PixelBuffer;

PixelBuffer picture() { return {std::make_shared<const Bytes>(16), 2, 2}; }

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
    const auto route = [&] { return route_frame(1, picture(), sinks, slots); };
    EXPECT_EQ(route().stored_sequence, 1u);
    ASSERT_TRUE(sinks.attach_while_open(1, 5, kOpen));
    const PixelBuffer frame = picture();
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

}  // namespace
}  // namespace quillomar::client
