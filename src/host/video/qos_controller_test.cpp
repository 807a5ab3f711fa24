#include "host/video/qos_controller.h"

#include <gtest/gtest.h>

#include "base/testing/environment.h"

namespace quillomar::host {
namespace {

using protocol::TestDelayBody;

struct Qos : ::testing::Test {
    static constexpr codec::Size kSize{1920, 1080};

    Instant start{1h};
    Instant now = start;
    QosController qos{kSize, start, PictureQuality::kMinRatio};

    /// Sends a probe, and answers it after `rtt`.
    std::optional<std::uint32_t> probe(Duration rtt, std::uint16_t loss_permille = 0) {
        now += 1s;
        const TestDelayBody sent = qos.next_probe(now).value();
        now += rtt;
        return qos.on_probe_reply(sent.reply_with_loss(loss_permille), now);
    }
    std::optional<codec::EncoderSettings> tick(bool dynamic = true) { return qos.tick(now, kSize, dynamic); }
    std::uint32_t fps_after_tick(bool dynamic = true) {
        tick(dynamic);
        return qos.fps();
    }
};
using QosProbes = Qos;
using QosFrameRate = Qos;
using QosQuality = Qos;
using QosFileAllowance = Qos;

TEST_F(QosProbes, AreSentEverySecondAndAcceptLateReplies) {
    const TestDelayBody first = qos.next_probe(now).value();
    EXPECT_EQ(first.probe_id, 1u);
    EXPECT_EQ(first.bitrate_kbps, qos.settings().target_bitrate_kbps);
    EXPECT_FALSE(qos.next_probe(now + 999ms));
    EXPECT_FALSE(qos.on_probe_reply(first, now)) << "not a reply";
    const TestDelayBody second = qos.next_probe(now + 1s).value();
    EXPECT_EQ(qos.on_probe_reply(second.reply_with_loss(0), now + 1020ms), 0u);
    EXPECT_FALSE(qos.on_probe_reply(second.reply_with_loss(0), now + 1020ms)) << "duplicate reply";
    EXPECT_EQ(qos.on_probe_reply(first.reply_with_loss(0), now + 1060ms), 520u);
    EXPECT_FALSE(qos.next_probe(now + 1200ms, 1000));
    EXPECT_TRUE(qos.next_probe(now + 1200ms, 100'000)) << "probes are more frequent while a lot is sent";
}

TEST_F(QosProbes, MeasureTheDelayAboveTheMinimumRoundTrip) {
    EXPECT_EQ(probe(20ms), 0u);
    EXPECT_EQ(probe(60ms, 2), 20u);  // (20 + 60) / 2 - 20
    EXPECT_EQ(qos.inputs_text(true),
              "net_delay_ms=Some(20) last_rtts_ms=[20, 60] min_rtt_ms=Some(20) loss_permille=2 "
              "zero_loss_streak=2 dynamic=true");
    EXPECT_EQ(probe(10ms, 5000), 25u);
    EXPECT_NE(qos.inputs_text(false).find("loss_permille=1000 zero_loss_streak=0"), std::string::npos);
}

TEST_F(QosFrameRate, RisesOnAFastLinkAfterTheFirstSecond) {
    EXPECT_EQ(fps_after_tick(), 30u);
    probe(5ms);
    EXPECT_EQ(fps_after_tick(), 31u);
    EXPECT_EQ(fps_after_tick(), 32u);
    EXPECT_EQ(fps_after_tick(), 38u);
    for (int i = 0; i < 30; ++i) tick();
    EXPECT_EQ(qos.fps(), 60u);
    qos.set_client_fps_cap(24);
    EXPECT_EQ(qos.fps(), 24u);
    EXPECT_EQ(fps_after_tick(), 24u);
}

TEST_F(QosFrameRate, DropsOnAStillDesktopAndRecoversImmediately) {
    now += 2s;
    qos.set_client_fps_cap(60);
    EXPECT_EQ(fps_after_tick(false), 30u);
    now += 1s;
    EXPECT_EQ(fps_after_tick(false), 12u);
    EXPECT_EQ(fps_after_tick(false), 12u);
    EXPECT_EQ(fps_after_tick(true), 30u);

    now += 1s;
    tick(false);
    now += 1s;
    ASSERT_EQ(fps_after_tick(false), 12u);
    probe(100ms, 3);
    EXPECT_EQ(fps_after_tick(true), 15u) << "the rate before the pause isn't resumed on a lossy link";
}

TEST_F(QosFrameRate, DropsOnASlowNetwork) {
    probe(0ms);
    probe(600ms);  // net delay 300
    EXPECT_EQ(fps_after_tick(), 15u);
    probe(8s);
    EXPECT_EQ(fps_after_tick(), 2u);
    EXPECT_EQ(fps_after_tick(), 2u);
    for (int i = 0; i < 2; ++i) probe(0ms);
    EXPECT_GE(fps_after_tick(), 10u);
}

TEST_F(QosQuality, StaysOnACleanLink) {
    now += 2999ms;
    EXPECT_FALSE(tick());
    now += 1ms;
    EXPECT_EQ(tick(), codec::encoder_settings_for(kSize.width, kSize.height, 0.67F));
    EXPECT_FALSE(tick());
    now += 3s;
    EXPECT_EQ(tick(), codec::encoder_settings_for(kSize.width, kSize.height, 0.67F));
}

TEST_F(QosQuality, FollowsDelayAndLoss) {
    struct Case {
        Duration second_rtt;  // after a first round trip of zero, so it is twice the delay
        std::uint16_t loss_permille;
        float multiplier;
    };
    const Case cases[] = {
        {0ms, 3, 1.0F},   {298ms, 0, 1.0F}, {300ms, 0, 0.9F},   {600ms, 0, 0.85F},
        {0ms, 20, 1.0F},  {0ms, 21, 0.85F}, {0ms, 100, 0.85F},  {0ms, 101, 0.7F},
        {0ms, 300, 0.7F}, {0ms, 301, 0.5F}, {400ms, 150, 0.7F}, {600ms, 20, 0.85F},
    };
    for (const Case& c : cases) {
        qos = QosController(kSize, now, PictureQuality::kMinRatio);
        probe(0ms, 3);  // prevents a streak without packet loss
        probe(c.second_rtt, c.loss_permille);
        now += 3s;
        ASSERT_TRUE(tick());
        EXPECT_FLOAT_EQ(qos.ratio(), 0.67F * c.multiplier) << base::debug(c.second_rtt) << c.loss_permille;
    }
}

TEST_F(QosQuality, RisesInSteps) {
    constexpr codec::Size kLarge{3840, 2160};
    EXPECT_EQ(qos.set_target_ratio(kLarge, 1.5F),
              codec::encoder_settings_for(kLarge.width, kLarge.height, 1.5F));
    for (int i = 0; i < 3; ++i) {
        probe(1ms, 400);
        now += 3s;
        ASSERT_TRUE(qos.tick(now, kLarge, true));
    }
    EXPECT_FLOAT_EQ(qos.ratio(), 1.5F / 8);
    const std::uint32_t low = qos.settings().target_bitrate_kbps;
    for (int i = 0; i < 5; ++i) probe(1ms);
    ASSERT_TRUE(qos.tick(now, kLarge, true));
    EXPECT_FLOAT_EQ(qos.ratio(), 0.67F) << "a clean link starts with the default quality";
    EXPECT_EQ(qos.settings().target_bitrate_kbps, low + 750);
}

TEST_F(QosQuality, FollowsTheBandwidth) {
    const auto usual = codec::encoder_settings_for(kSize.width, kSize.height, 0.67F);
    EXPECT_GT(qos.encoder_settings(false).max_quantizer, usual.max_quantizer)
        << "the bandwidth isn't known yet";
    EXPECT_LT(qos.encoder_settings(false).max_frame_bytes, 100'000U);

    // A first video frame of 100 KB takes 0.8 seconds, so the bandwidth is 1 Mbit/s.
    probe(10ms);
    now += 1s;
    const TestDelayBody behind = qos.next_probe(now, 100'000).value();
    now += 810ms;
    ASSERT_TRUE(qos.on_probe_reply(behind.reply_with_loss(0), now));
    const auto slow = qos.encoder_settings(false);
    EXPECT_NEAR(slow.target_bitrate_kbps, 700, 150);
    EXPECT_GT(slow.max_quantizer, usual.max_quantizer);
    EXPECT_NEAR(slow.max_frame_bytes, 12'500, 2500);
    EXPECT_EQ(qos.encoder_settings(false, true), slow)
        << "scaling doesn't raise the limits on a slow network";

    qos.reset_path(now, 100'000);
    now += 1s;
    const TestDelayBody quick = qos.next_probe(now, 200'000).value();
    now += 10ms;
    ASSERT_TRUE(qos.on_probe_reply(quick.reply_with_loss(0), now));
    EXPECT_EQ(qos.encoder_settings(false).target_bitrate_kbps, usual.target_bitrate_kbps);
    EXPECT_EQ(qos.encoder_settings(false).max_quantizer, usual.max_quantizer);
    EXPECT_GT(qos.encoder_settings(true).target_bitrate_kbps, 5 * usual.target_bitrate_kbps);
    EXPECT_EQ(qos.encoder_settings(false, true).target_bitrate_kbps, 3 * usual.target_bitrate_kbps);
}

TEST_F(QosQuality, StaysWithinItsLimits) {
    qos.set_target_ratio(kSize, 3.0F);
    EXPECT_EQ(qos.ratio(), 2.0F);
    qos.set_target_ratio(kSize, 0.05F);
    EXPECT_EQ(qos.ratio(), 0.15F);
    QosController floored(kSize, now, 0.5F);
    floored.set_target_ratio(kSize, 0.35F);
    EXPECT_EQ(floored.ratio(), 0.5F);
    floored.set_target_ratio(kSize, std::numeric_limits<float>::quiet_NaN());
    EXPECT_EQ(floored.ratio(), 0.5F);
}

TEST_F(QosQuality, MinimumComesFromTheEnvironment) {
    const std::pair<const char*, float> cases[] = {{"0.5", 0.5F},  {"2", 2.0F},   {"0.1", 0.15F},
                                                   {"3", 0.15F},   {" 1", 0.15F}, {"abc", 0.15F},
                                                   {"nan", 0.15F}, {"", 0.15F}};
    testing::ScopedEnvironment environment;
    for (const auto& [text, floor] : cases) {
        environment.set("QUILLOMAR_QOS_RATIO_FLOOR", text);
        EXPECT_EQ(qos_ratio_floor(), floor) << text;
    }
    environment.unset("QUILLOMAR_QOS_RATIO_FLOOR");
    EXPECT_EQ(qos_ratio_floor(), 0.15F);
}

TEST_F(QosFileAllowance, GrowsWithTheLink) {
    const FileAllowance small{16'384}, usual{32'768}, large{65'536};
    EXPECT_EQ(qos.file_allowance(now), small);
    for (int i = 0; i < 3; ++i) probe(5ms);
    EXPECT_EQ(qos.file_allowance(now), small) << "at 30 frames per second";
    while (fps_after_tick() < 42) {
    }
    EXPECT_EQ(qos.file_allowance(now), usual);
    while (fps_after_tick() < 54) {
    }
    EXPECT_EQ(qos.file_allowance(now), large);
    now += 1s;
    ASSERT_TRUE(qos.next_probe(now));
    EXPECT_EQ(qos.file_allowance(now + 119ms), large);
    EXPECT_EQ(qos.file_allowance(now + 120ms), usual);
    EXPECT_EQ(qos.file_allowance(now + 255ms), FileAllowance()) << "the probe reply is overdue";
}

TEST_F(QosFileAllowance, IsReducedOnlyByCongestion) {
    const FileAllowance none{0}, small{16'384};
    for (int i = 0; i < 3; ++i) probe(300ms, 50);
    EXPECT_EQ(qos.file_allowance(now), small) << "long round trip with some packet loss";
    now += 5s;
    tick(false);
    now += 2s;
    ASSERT_EQ(fps_after_tick(false), 12u);
    EXPECT_EQ(qos.file_allowance(now), small) << "unchanged desktop";
    ASSERT_TRUE(qos.next_probe(now));
    EXPECT_EQ(qos.file_allowance(now + 500ms), small) << "within the usual round trip";
    EXPECT_EQ(qos.file_allowance(now + 550ms), none);

    probe(300ms, 200);
    EXPECT_EQ(qos.file_allowance(now), none) << "heavy loss";
    probe(300ms);
    EXPECT_EQ(qos.file_allowance(now), small);
    probe(460ms);
    EXPECT_EQ(qos.file_allowance(now), none) << "queue on the network";
}

}  // namespace
}  // namespace quillomar::host
