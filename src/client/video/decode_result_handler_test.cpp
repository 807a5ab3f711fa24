/*
 * Feeds hand-made worker results to a DecodeResultHandler and checks what the host is asked for,
 * what lands in the session state and what is counted. No decode worker runs: requested_after()
 * queues one result, lets the handler process it on the test's own thread and then reads what
 * arrived at the host's end. Time is the fixture's `now`, which stands still unless a test or
 * requested_after_frame() advances it.
 */
#include "client/video/decode_result_handler.h"

#include "client/testing/live_host.h"
#include "client/video/codec_choice.h"

namespace quillomar::client {
namespace {

using namespace decode_result;
using protocol::PayloadType;
using protocol::VideoOptionsBody;

// Members are initialised in declaration order. `requests` and `handler` take the objects above
// them, so those must stay first.
struct DecodeResultHandlerTest : ::testing::Test {
    testing::LiveHost host;
    Instant now{1h};
    VideoState state{ConnectionPath::Direct};
    VideoRuntimeCounters counters{now};
    std::shared_ptr<DecodedFrameResults> results = std::make_shared<DecodedFrameResults>();
    OutboundArbiter outbound = host.outbound();
    VideoRequests requests{state, outbound, counters};
    DecodeResultHandler handler{state, counters, requests, results};

    /// Returns the options that the client requests from the host because of a result.
    std::optional<VideoOptionsBody> requested_after(DecodedFrameResult result) {
        results->try_send(std::move(result));
        handler.handle_decode_results(now);
        EXPECT_TRUE(outbound.send(OutboundLane::Control, {}));  // marks the end
        std::optional<VideoOptionsBody> asked;
        // If a result leads to several requests, the last one is returned. If it leads to none,
        // the ping is the first message and `asked` stays empty.
        for (auto frame = host.receive(); frame && frame->payload_type != PayloadType::ControlPing;
             frame = host.receive()) {
            asked = VideoOptionsBody::decode(frame->payload).value();
        }
        return asked;
    }
    // The 50 ms step makes frames arrive at 20 a second.
    std::optional<VideoOptionsBody> requested_after_frame(Duration decode_time) {
        now += 50ms;
        return requested_after(Picture{{.decode_duration = decode_time}});
    }
};

TEST_F(DecodeResultHandlerTest, KeepsOnlyTheNewestFrame) {
    for (std::uint64_t id : {1, 2, 3}) results->try_send(Picture{{.frame_id = id}});
    handler.handle_decode_results(now);
    EXPECT_EQ(state.newest_frame.change([](auto& newest) { return std::exchange(newest, {}); })->frame_id,
              3u);
    EXPECT_EQ(counters.counts.frames_superseded, 2u);
}

TEST_F(DecodeResultHandlerTest, RequestsTheFrameRateTheDecoderCanHandle) {
    // Seven frames are too few to judge by; the eighth brings the request. At 40 ms each, 25
    // frames fit into a second, and 80% of that is 20, or 20,000 thousandths.
    for (int i = 1; i < 8; ++i) EXPECT_FALSE(requested_after_frame(40ms)) << i;
    EXPECT_EQ(requested_after_frame(40ms)->max_fps_milli, 20'000);
    for (int i = 0; i < 25; ++i) EXPECT_FALSE(requested_after_frame(40ms)) << "nothing has changed";
    state.visible = false;
    EXPECT_EQ(requested_after_frame(40ms)->max_fps_milli, 2000);
    state.visible = true;
    // Puts 1.05 s between the request for hidden video and the next one.
    now += 1s;
    EXPECT_EQ(requested_after_frame(40ms)->max_fps_milli, 20'000);
    EXPECT_EQ(state.options.get().max_fps_milli, 20'000);
}

TEST_F(DecodeResultHandlerTest, ForwardsTheDecodersRequests) {
    EXPECT_EQ(requested_after(KeyframeNeeded{"decode-failed"})->flags, VideoOptionsBody::kKeyframe);
    EXPECT_TRUE(requests.awaiting_keyframe);

    DecoderFailing failing{.failure = {.kind = DecoderFailure::Kind::Stalled,
                                       .elapsed = 1600ms,
                                       .fed = 20,
                                       .decoded = 0,
                                       .errors = 1},
                           .codec = VideoCodec::H264,
                           .width = 640,
                           .height = 480};
    now += 10s;
    EXPECT_TRUE(requested_after(failing));
    EXPECT_TRUE(counters.counts.last_decoder_issue.ends_with("action=rebuild+keyframe"));
    // The same failure, now marked as repeated, leads to another codec instead of another keyframe
    // request.
    failing.failure.repeated = true;
    EXPECT_EQ(requested_after(failing)->codec, VideoCodec::Vp9);
    EXPECT_EQ(counters.counts.last_decoder_issue,
              "stalled codec=H.264 640x480 backend=videotoolbox fed=20 decoded=0 errors=1 over=1600ms "
              "action=switch-to-VP9");

    EXPECT_EQ(requested_after(CodecUnusable{"no picture within budget", VideoCodec::H264})->codec,
              VideoCodec::Vp9);
    // The query takes only a codec, so this verdict is stored outside the fixture's VideoState.
    EXPECT_TRUE(codec_id_proved_unusable(VideoCodec::H264));
}

}  // namespace
}  // namespace quillomar::client
