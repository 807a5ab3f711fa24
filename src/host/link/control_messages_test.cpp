#include "host/link/control_messages.h"

#include "base/build_info.h"
#include "host/session/testing/memory_session.h"

namespace quillomar::host {
namespace {

using namespace protocol;

class ControlMessagesTest : public ::testing::Test {
 protected:
    testing::MemorySession session;
};

TEST_F(ControlMessagesTest, PongReturnsThePayloadOfThePing) {
    for (const Bytes& ping : {Bytes{}, Bytes{1, 2, 3}}) {
        ASSERT_TRUE(send_pong(session.link, ping, "mid-stream"));
        EXPECT_EQ(session.sent_one(PayloadType::ControlPing), ping);
    }
}

TEST_F(ControlMessagesTest, HostInfoDescribesThisHost) {
    send_host_info(session.link, "mid-stream");
    EXPECT_EQ(HostInfoBody::decode(session.sent_one(PayloadType::ControlHostInfo)),
              (HostInfoBody{.version = HostVersion::parse(base::kVersion).value(),
                            .platform = HostPlatform::Linux,
                            .capabilities = 3}));
}

TEST_F(ControlMessagesTest, ProbeListsTheSupportedCodecs) {
    const TestDelayBody probe{.probe_id = 7, .probe_sent_us = 99};
    ASSERT_TRUE(send_test_delay_probe(session.link, probe));
    const auto frames = session.sent();
    ASSERT_EQ(frames.size(), 1U);
    EXPECT_EQ(frames[0].timestamp_us, 99U);
    EXPECT_EQ(frames[0].extensions, (std::vector<Extension>{{4, {0x01, 0x00, 0x16}}}));  // VP9, VP8, H.264
    EXPECT_EQ(TestDelayBody::decode(frames[0].payload), probe);
}

TEST_F(ControlMessagesTest, CaptureFailureIsReportedWithItsReason) {
    send_capture_unavailable(session.link, CaptureUnavailableKind::PermissionDenied);
    EXPECT_EQ(session.sent_one(PayloadType::ControlClose), (Bytes{0, 7, 0, 3}));
}

TEST_F(ControlMessagesTest, InvalidDisplaySizeIsNotAnnounced) {
    const auto announce = [&](codec::Size size) {
        return send_display_size_changed(session.link, 5, size,
                                         protocol::DisplaySizeReason::OsResolutionChange, true,
                                         "os-resolution-change");
    };
    const auto refused = announce({16'385, 100});
    ASSERT_FALSE(refused);
    EXPECT_EQ(refused.error(),
              "encode os-resolution-change display-size-changed: InvalidField { field: \"width\", reason: "
              "\"must be "
              "1..=16384\" }");
    ASSERT_TRUE(announce({16'384, 1}));
    const auto body =
        DisplaySizeChangedBody::decode(session.sent_one(PayloadType::DisplaySizeChanged)).value();
    EXPECT_EQ(std::tuple(body.change_id, body.width, body.height, body.reason, body.change_extra),
              std::tuple(5U, 16'384U, 1U, DisplaySizeReason::OsResolutionChange, 3));
}

TEST_F(ControlMessagesTest, HintAckContainsTheRequestedAndTheAppliedSize) {
    const HintBody hint{.hint_id = 3,
                        .physical_width = 200,
                        .physical_height = 100,
                        .dpi_scale_x1000 = 2000,
                        .monitor_id = "m"};
    ASSERT_TRUE(send_display_capability_ack(session.link, hint, {80, 50}, AckResult::AcceptedClamped,
                                            {1920, 30, 800, 500}, "first"));
    EXPECT_EQ(AckBody::decode(session.sent_one(PayloadType::DisplayCapabilityAck)),
              (AckBody{.hint_id = 3,
                       .width = 80,
                       .height = 50,
                       .physical_width = 200,
                       .physical_height = 100,
                       .dpi_scale_x1000 = 2000,
                       .refresh_hz = 60,
                       .result_code = AckResult::AcceptedClamped,
                       .rect = DisplayRect{1920, 30, 800, 500}}));
}

}  // namespace
}  // namespace quillomar::host
