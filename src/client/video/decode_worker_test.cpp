/*
 * Runs a DecodeWorker on the test's own thread with fake decoders that return whatever `answers`
 * holds for their codec. A test sets the answers, calls decode() once per frame and compares the
 * reports, which come back as short strings. `built` lists the decoders that the worker asked for,
 * without the VP9 one it starts with. Rate limits and stalls depend on `now`, which the tests
 * advance by hand.
 */
#include "client/video/decode_worker.h"

#include <gmock/gmock.h>

#include <map>

namespace quillomar::client {
namespace {

using namespace decode_result;
using codec::CodecError;
using ::testing::ElementsAre;
using ::testing::IsEmpty;

using Decoded = std::expected<std::optional<codec::DecodedFrame>, CodecError>;
const Decoded kPicture = codec::DecodedFrame{.bgra = nullptr, .width = 640, .height = 480};
// A success that holds no picture, not an error.
const Decoded kNothing = std::nullopt;
// DecodeFailed blames the frame, so the decoder is kept at first. Any other error, like the one in
// kBroken, leads to a replacement or a fallback, apart from refused decoders.
const Decoded kDamaged = fail(CodecError(codec::codec_error::DecodeFailed{"corrupt"}));
const Decoded kBroken = fail(CodecError(codec::codec_error::DecodedDimensionsInvalid{0, 0}));

/// Each decoder returns the result that the test has set for its codec.
struct Worker : ::testing::Test {
    std::map<VideoCodec, Decoded> answers = {{VideoCodec::Vp9, kPicture}};
    std::vector<VideoCodec> built;
    std::shared_ptr<DecodedFrameResults> results = std::make_shared<DecodedFrameResults>();
    Instant now{1h};

    struct FakeDecoder : codec::VideoDecoder {
        explicit FakeDecoder(const Decoded& answer) : answer_(answer) {}
        Decoded decode(ByteView) override { return answer_; }
        // A reference, so that a test can change the behaviour of a decoder already in use. Adding
        // entries to a std::map doesn't invalidate it.
        const Decoded& answer_;
    };
    std::expected<WorkerDecoder, DecoderCreationError> create(VideoCodec codec) {
        // A codec without an answer counts as unavailable.
        if (!answers.contains(codec)) return fail(DecoderCreationError::Unsupported);
        built.push_back(codec);
        return std::make_unique<FakeDecoder>(answers[codec]);
    }
    // Must be declared after `answers` and `results`, which its initialiser uses.
    DecodeWorker worker{std::make_unique<FakeDecoder>(answers[VideoCodec::Vp9]),
                        [this](VideoCodec codec) { return create(codec); }, results};

    /// Returns the worker's reports about a frame.
    std::vector<std::string> decode(VideoCodec codec, bool keyframe = false) {
        DecodeJob job;
        // Shorter than the worker allows, so that text() can check that the interval is raised to
        // 16 ms.
        job.frame.frame_duration_us = 10'000;
        job.frame.keyframe = keyframe;
        job.frame.codec = codec;
        worker.decode(std::move(job), now);
        std::vector<std::string> reports;
        while (auto result = results->try_recv()) {
            reports.push_back(std::visit([](const auto& one) { return text(one); }, *result));
        }
        return reports;
    }
    static std::string text(const Picture& picture) {
        EXPECT_EQ(picture.frame.frame_interval, 16ms);
        return "picture";
    }
    static std::string text(const DecoderFailing& failing) {
        EXPECT_EQ(failing.width, 640u);
        return failing.failure.repeated ? "failing again" : "failing";
    }
    // Serves the results that have a `reason`. The overloads above are preferred for the other two
    // types.
    static std::string text(const auto& event) { return std::string(event.reason); }
};

TEST_F(Worker, FollowsTheHostsCodec) {
    answers[VideoCodec::Vp8] = kPicture;
    EXPECT_THAT(decode(VideoCodec::Vp9), ElementsAre("picture"));
    EXPECT_THAT(decode(VideoCodec::Vp8), ElementsAre("picture"));
    // The ten failed switches are silent and leave VP8 as the current codec. They aren't charged
    // either, or the VP9 decoder below would be refused.
    for (int i = 0; i < 10; ++i) EXPECT_THAT(decode(VideoCodec::Av1), IsEmpty());
    EXPECT_THAT(decode(VideoCodec::Vp9), ElementsAre("picture"));
    EXPECT_THAT(built, ElementsAre(VideoCodec::Vp8, VideoCodec::Vp9));
}

TEST_F(Worker, LimitsHowOftenDecodersAreCreated) {
    answers[VideoCodec::Vp8] = kPicture;
    // Three rounds with two switches each create six decoders, and the seventh within ten seconds
    // is refused.
    for (int i = 0; i < 3; ++i) {
        EXPECT_THAT(decode(VideoCodec::Vp8), ElementsAre("picture"));
        EXPECT_THAT(decode(VideoCodec::Vp9), ElementsAre("picture"));
    }
    EXPECT_THAT(decode(VideoCodec::Vp8), ElementsAre("decoder-rate-limited"));
    now += 10s;
    EXPECT_THAT(decode(VideoCodec::Vp8), ElementsAre("picture"));
}

TEST_F(Worker, AbandonsACodecThatNeverOutputsAFrame) {
    answers[VideoCodec::H264] = kNothing;
    for (int i = 0; i < 90; ++i) ASSERT_THAT(decode(VideoCodec::H264), IsEmpty()) << i;
    EXPECT_THAT(decode(VideoCodec::H264), ElementsAre("no picture within budget"));
    EXPECT_EQ(built.back(), VideoCodec::Vp9);

    answers[VideoCodec::H265] = kBroken;
    EXPECT_THAT(decode(VideoCodec::H265),
                ElementsAre("errored before producing any picture", "codec-fallback"));
    // The fallback has already installed the VP9 decoder, so this frame needs no switch.
    EXPECT_THAT(decode(VideoCodec::Vp9), ElementsAre("picture"));
}

TEST_F(Worker, KeepsTheDecoderWhenOnlyAFrameIsDamaged) {
    answers[VideoCodec::Vp9] = kDamaged;
    EXPECT_THAT(decode(VideoCodec::Vp9), ElementsAre("decode-failed"));
    EXPECT_THAT(built, IsEmpty());
    // No picture has been decoded here, but VP9 is exempt from the fallback and gets a new decoder
    // instead.
    answers[VideoCodec::Vp9] = kBroken;
    EXPECT_THAT(decode(VideoCodec::Vp9), ElementsAre("decode-reset"));
    EXPECT_THAT(built, ElementsAre(VideoCodec::Vp9));
}

TEST_F(Worker, RecreatesTheDecoderIfKeyframesFailToo) {
    answers[VideoCodec::Vp9] = kDamaged;
    for (int i = 0; i < 3; ++i) {
        EXPECT_THAT(built, IsEmpty()) << i;
        decode(VideoCodec::Vp9, true);
        // A failed frame between keyframes neither adds to the count nor resets it.
        decode(VideoCodec::Vp9);
    }
    EXPECT_THAT(built, ElementsAre(VideoCodec::Vp9));
}

TEST_F(Worker, ReplacesAStalledDecoderAndWaitsForAKeyframe) {
    answers[VideoCodec::H264] = kPicture;
    // This picture proves that the codec works, so the silence that follows counts as a stall and
    // not as an unusable codec. It also supplies the width that text() checks.
    decode(VideoCodec::H264, true);
    answers[VideoCodec::H264] = kNothing;
    // After 20 frames the clock is 1,600 ms past the last picture, and the next frame reveals the
    // stall.
    for (int i = 0; i < 20; ++i, now += 80ms) ASSERT_THAT(decode(VideoCodec::H264), IsEmpty()) << i;
    EXPECT_THAT(decode(VideoCodec::H264), ElementsAre("failing"));
    EXPECT_EQ(built.size(), 2u);

    answers[VideoCodec::H264] = kPicture;
    // The new decoder would return a picture, but the frame is withheld from it because it isn't a
    // keyframe.
    EXPECT_THAT(decode(VideoCodec::H264), IsEmpty());
    EXPECT_THAT(decode(VideoCodec::H264, true), ElementsAre("picture"));
    EXPECT_THAT(decode(VideoCodec::H264), ElementsAre("picture"));
}

}  // namespace
}  // namespace quillomar::client
