#include "client/video/video_requests.h"

#include <gtest/gtest.h>

#include "client/testing/live_host.h"
#include "client/video/codec_choice.h"

namespace quillomar::client {
namespace {

using protocol::CodecCapabilities;
using protocol::VideoOptionsBody;

struct VideoRequestsTest : ::testing::Test {
    testing::LiveHost host;
    const OutboundArbiter outbound = host.outbound();
    VideoState state{ConnectionPath::Direct};
};

TEST_F(VideoRequestsTest, ConcurrentChangesAreSentInOrder) {
    std::thread other;
    const auto slow_change = [&](VideoOptionsBody& options) {
        options.flags = VideoOptionsBody::kKeyframe | VideoOptionsBody::kFullChroma;
        other = std::thread([&] {
            EXPECT_TRUE(change_video_options(outbound, state, [](auto& after) { after.ratio_milli = 500; }));
        });
        std::this_thread::sleep_for(30ms);
    };
    EXPECT_TRUE(change_video_options(outbound, state, slow_change));
    other.join();
    const auto received = [&] { return VideoOptionsBody::decode(host.receive().value().payload).value(); };
    EXPECT_EQ(received().ratio_milli, 1000);
    const VideoOptionsBody last = received();
    EXPECT_EQ(last.ratio_milli, 500);
    EXPECT_EQ(last.flags, VideoOptionsBody::kFullChroma) << "the keyframe flag is sent only once";
    EXPECT_EQ(state.options.get(), last);
}

TEST_F(VideoRequestsTest, KeyframeRequestsSlowDownWhileNothingIsDecoded) {
    const Instant start{1h};
    VideoRuntimeCounters counters(start);
    VideoRequests requests(state, outbound, counters);

    std::vector<int> sent_at;
    for (int second = 0; second <= 26; ++second) {
        if (second == 25) ++counters.counts.frames_decoded;
        ASSERT_TRUE(requests.send_keyframe_request("reference-gap", start + std::chrono::seconds(second)));
        ASSERT_TRUE(outbound.send(OutboundLane::Control, {}));
        const auto frame = host.receive();
        ASSERT_TRUE(frame);
        if (frame->payload_type == protocol::PayloadType::ControlPing) continue;
        sent_at.push_back(second);
        ASSERT_TRUE(host.receive());
    }
    EXPECT_EQ(sent_at, (std::vector{0, 1, 3, 7, 15, 23, 25, 26}));
}

TEST(CodecChoice, FollowsPreferenceHardwareAndHost) {
    using enum VideoCodec;
    const CodecCapabilities both{1 << 4 | 1 << 5}, only_h265{1 << 5}, neither{};
    struct Case {
        CodecSituation situation;
        VideoCodec expected;
    };
    const Case cases[] = {
        {{.host = both}, Vp9},
        {{.host = both, .can_decode_h264 = true, .can_decode_h265 = true}, H265},
        {{.host = {}, .can_decode_h264 = true, .can_decode_h265 = true}, H264},
        {{.host = neither, .h264_unusable = true, .can_decode_h264 = true}, Vp9},
        {{.preference = H264, .host = neither, .can_decode_h264 = true}, H264},
        {{.preference = H264, .host = both}, Vp9},
        {{.preference = Vp8, .host = both, .can_decode_h264 = true}, Vp8},
        {{.preference = Av1, .host = both}, Av1},
        {{.preference = H265, .host = {}, .h265_unusable = true, .can_decode_h264 = true}, H264},
        {{.preference = H265, .host = only_h265, .h265_unusable = true, .can_decode_h264 = true}, Vp9},
    };
    for (const Case& one : cases) EXPECT_EQ(choose_codec(one.situation), one.expected) << &one - cases;
}

}  // namespace
}  // namespace quillomar::client
