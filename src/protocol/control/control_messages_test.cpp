#include <gtest/gtest.h>

#include "base/debug_form.h"
#include "protocol/control/codec_capabilities.h"
#include "protocol/control/control_close.h"
#include "protocol/control/host_info.h"
#include "protocol/control/test_delay.h"
#include "protocol/control/video_options.h"
#include "protocol/input/input_lease.h"

namespace quillomar::protocol {
namespace {

TEST(CodecCapabilities, ListTheCodecsByNumber) {
    auto capabilities = CodecCapabilities::decode(CodecCapabilities{0x0036}.encode()).value();
    for (VideoCodec codec : {VideoCodec::Vp9, VideoCodec::Vp8, VideoCodec::H264, VideoCodec::H265}) {
        EXPECT_TRUE(capabilities.has(codec)) << base::debug(codec);
    }
    EXPECT_FALSE(capabilities.has(VideoCodec::Av1));

    EXPECT_TRUE(CodecCapabilities::decode(Bytes{1, 0, 2, 99}));
    EXPECT_EQ(base::debug(CodecCapabilities::decode(Bytes{1, 0})),
              "Err(CodecHint(\"codec hint too short: 2 bytes\"))");
    EXPECT_EQ(base::debug(CodecCapabilities::decode(Bytes{2, 0, 0})),
              "Err(CodecHint(\"unsupported codec hint version: 2\"))");
}

TEST(TestDelay, ReplyRepeatsTheProbeWithTheLoss) {
    TestDelayBody probe{0, 7, 1'000'000, 4000, 0};
    TestDelayBody reply = probe.reply_with_loss(1001);
    EXPECT_FALSE(probe.is_reply());
    EXPECT_EQ(reply, (TestDelayBody{1, 7, 1'000'000, 4000, 1000}));

    Bytes encoded = reply.encode();
    encoded[21] = 0xFF;
    EXPECT_EQ(TestDelayBody::decode(encoded), reply) << "the loss is limited to 1000";
    encoded.resize(21);
    EXPECT_EQ(TestDelayBody::decode(encoded).value().loss_permille, 0);
}

TEST(VideoOptions, RangesAreCheckedByWriterAndReader) {
    auto options = [](std::uint16_t ratio, std::uint16_t edge) {
        return VideoOptionsBody::make(QualityPreset::Best, ratio, edge, VideoCodec::Vp9);
    };
    for (std::uint16_t edge : {0, 360, 7680}) EXPECT_TRUE(options(100, edge) && options(2000, edge));
    for (std::uint16_t edge : {359, 7681}) EXPECT_FALSE(options(1000, edge));
    EXPECT_EQ(base::debug(options(99, 359)),
              "Err(ControlVideoOptions(\"custom ratio milli out of range: 99\"))");
    EXPECT_EQ(base::debug(options(2001, 0)),
              "Err(ControlVideoOptions(\"custom ratio milli out of range: 2001\"))");

    VideoOptionsBody valid = options(1000, 0).value();
    EXPECT_EQ(valid.with_flags(VideoOptionsBody::kKeyframe).value().encode()[1], 1);
    EXPECT_EQ(base::debug(valid.with_flags(4)),
              "Err(ControlVideoOptions(\"unknown video-options flags: 0x04\"))");
    Bytes encoded = valid.encode();
    encoded[1] = 4;
    EXPECT_EQ(VideoOptionsBody::decode(encoded).error(), valid.with_flags(4).error());
    encoded = valid.encode();
    encoded[2] = 5;
    EXPECT_EQ(base::debug(VideoOptionsBody::decode(encoded)),
              "Err(ControlVideoOptions(\"invalid quality preset: 5\"))");
}

TEST(ControlMessages, OtherLengthsAndVersionsAreRejected) {
    const Bytes options = VideoOptionsBody{}.encode();
    const Bytes info = HostInfoBody{}.encode();
    auto longer = [](Bytes body) {
        body.push_back(0);
        return body;
    };
    auto newer = [](Bytes body) {
        body[0] = 2;
        return body;
    };
    EXPECT_EQ(base::debug(VideoOptionsBody::decode(longer(options))),
              "Err(ControlVideoOptions(\"invalid video-options body length: 11\"))");
    EXPECT_EQ(base::debug(VideoOptionsBody::decode(newer(options))),
              "Err(ControlVideoOptions(\"unsupported video-options version: 2\"))");
    EXPECT_EQ(base::debug(HostInfoBody::decode(longer(info))),
              "Err(ControlHostInfo(\"invalid host-info body length: 13\"))");
    EXPECT_EQ(base::debug(HostInfoBody::decode(newer(info))),
              "Err(ControlHostInfo(\"unsupported host-info body version: 2\"))");
}

TEST(HostInfo, UnreadableRequestsHaveNoCapabilities) {
    EXPECT_EQ(HostInfoRequestBody::decode(Bytes{1, 0, 0, 0}).capabilities, 0u);
    EXPECT_EQ(HostInfoRequestBody::decode(Bytes{2, 0, 0, 0, 1}).capabilities, 0u);
    EXPECT_EQ(HostInfoRequestBody::decode(Bytes{1, 0, 0, 0, 1, 9}).capabilities,
              HostInfoRequestBody::kChunkedClipboard);
}

TEST(HostVersion, ParsesLenientlyOrStrictly) {
    struct Case {
        std::string_view text;
        bool lenient;
        bool canonical;
    };
    for (const Case& c :
         {Case{"4.1.28", true, true}, Case{"0.0.0", true, true}, Case{"65535.0.1", true, true},
          Case{" 4.01.28\n", true, false}, Case{"4.1.028", true, false}, Case{"4.1.28 ", true, false},
          Case{"4.1", false, false}, Case{"4.1.28.0", false, false}, Case{"4.1.65536", false, false},
          Case{"4.1.000028", false, false}, Case{"+4.1.28", false, false}, Case{"4..28", false, false},
          Case{"", false, false}}) {
        EXPECT_EQ(HostVersion::parse(c.text).has_value(), c.lenient) << c.text;
        EXPECT_EQ(HostVersion::parse_canonical(c.text).has_value(), c.canonical) << c.text;
    }
    EXPECT_EQ(HostVersion::parse(" 4.01.28\n").value().text(), "4.1.28");
    EXPECT_LT((HostVersion{4, 9, 65535}), (HostVersion{4, 10, 0}));
}

TEST(ControlClose, TruncatedBodiesHaveNoReason) {
    EXPECT_EQ(ControlCloseBody::decode(Bytes{9}), ControlCloseBody{});
    ControlCloseBody busy{ControlCloseBody::kHostBusy, {}};
    EXPECT_EQ(busy.encode(), (Bytes{0xE0, 0x07}));
    EXPECT_EQ(ControlCloseBody::decode(busy.encode()), busy);

    auto kind = [](const Bytes& payload) {
        return capture_unavailable_name(ControlCloseBody::decode(payload).capture_unavailable_kind());
    };
    EXPECT_EQ(kind({0, 7, 0, 2}), "desktop_inaccessible");
    EXPECT_EQ(kind({0, 7, 0, 9}), "unspecified");
    EXPECT_EQ(kind({0, 7}), "unspecified");
}

TEST(InputLease, RejectsInvalidFields) {
    struct Case {
        Bytes payload;
        std::string_view expected;
    };
    for (const Case& c : {
             Case{{8, 6, 0, 0, 1, 2, 3, 0},
                  "Ok(InputLeaseBody { action: Resume, status: 6, controller_ref: 258, flag_0: true, flag_1: "
                  "true })"},
             Case{{1, 0, 0, 0, 0, 0, 0}, "Err(WrongLength(7))"},
             Case{{0, 7, 0, 0, 0, 0, 4, 1}, "Err(UnknownKind(0))"},
             Case{{9, 7, 0, 0, 0, 0, 4, 1}, "Err(UnknownKind(9))"},
             Case{{1, 7, 0, 0, 0, 0, 4, 1}, "Err(UnknownReason(7))"},
             Case{{1, 6, 0, 0, 0, 0, 4, 1}, "Err(ReservedFlagBitsNonZero(4))"},
             Case{{1, 6, 0, 0, 0, 0, 3, 1}, "Err(ReservedByteNonZero(1))"},
         }) {
        EXPECT_EQ(base::debug(InputLeaseBody::decode(c.payload)), c.expected);
    }
}

}  // namespace
}  // namespace quillomar::protocol
