#include "host/video/video_sender.h"

#include "host/session/testing/loopback_session.h"
#include "host/session/testing/memory_session.h"
#include "host/session/testing/session_video.h"

namespace quillomar::host {
namespace {

using protocol::Frame;

/// A controller that is connected over UDP, and the sender of its video.
struct UdpController {
    explicit UdpController(Instant now) : sender(link, spawn_video_pacer(listener).value(), 100'000, now) {}

    /// Waits until no more packets arrive, and returns their number.
    int received_packets() const {
        int packets = 0;
        Bytes packet(Frame::kMaxLen);
        while (socket.receive_from(packet, base::monotonic_now() + 200ms)) ++packets;
        return packets;
    }

    /// Like received_packets(), but counts only packets that a controller accepts.
    int accepted_packets() {
        int packets = 0;
        Bytes packet(Frame::kMaxLen);
        while (const auto received = socket.receive_from(packet, base::monotonic_now() + 200ms)) {
            Frame frame = Frame::decode(ByteView(packet).first(received->size)).value();
            if (to_controller.decrypt_frame(frame)) ++packets;
        }
        return packets;
    }

    const base::UdpSocket socket = testing::loopback_socket();
    transport::ChannelCipher to_controller = testing::session(transport::Direction::HostToController);
    HostSocket listener{std::make_shared<base::UdpSocket>(testing::loopback_socket()),
                        std::make_shared<RouterInbox>()};
    SessionLink link{listener, testing::session(transport::Direction::HostToController),
                     testing::session(transport::Direction::ControllerToHost), socket.local_address().value(),
                     9};
    VideoSender sender;
};

/// A sender on a relay's TCP connection whose outbox is only emptied by the test.
class VideoSenderTest : public ::testing::Test {
 protected:
    static constexpr codec::Size kSize{320, 192};

    /// Returns true if a frame of this kind and size is queued for sending.
    bool send(bool keyframe, std::size_t bytes = 3000) {
        now += 1s;
        const std::size_t sent =
            sender.send(video, {Bytes(bytes, 1), captured_us += 1000, keyframe}, stages, now).value();
        return sent > 0;
    }
    /// Returns the video chunks in the outbox. Waits until no more of them arrive.
    std::vector<protocol::VideoChunkPacket> take_chunks() {
        std::vector<protocol::VideoChunkPacket> chunks;
        while (auto frame = session.next_sent(base::monotonic_now() + 200ms)) {
            taken.push_back(*std::move(frame));
            chunks.push_back(
                protocol::VideoChunkPacket::decode(taken.back().payload, taken.back().flags).value());
        }
        return chunks;
    }

    Instant now = base::monotonic_now();
    std::uint64_t captured_us = 0;
    StageTimer stages{now};
    testing::MemorySession session;
    CaptureSource source{std::make_shared<testing::GreyDesktop>()};
    SessionVideo video = testing::session_video(source, kSize, now);
    VideoSender sender{session.link, spawn_video_pacer(session.listener).value(), 100'000, now};
    std::deque<Frame> taken;
};

TEST_F(VideoSenderTest, SendsNoParityOverAReliableTransport) {
    ASSERT_TRUE(send(true));
    const auto chunks = take_chunks();
    ASSERT_EQ(chunks.size(), 3U);
    for (const auto& chunk : chunks) EXPECT_FALSE(chunk.header.is_parity());
    EXPECT_EQ(chunks.back().header.frame_stamp, captured_us);
}

TEST_F(VideoSenderTest, MeasuresThePackingTime) {
    stages = StageTimer(base::monotonic_now());
    ASSERT_TRUE(send(true, 1'000'000));
    const std::string summary = stages.summary(base::monotonic_now());
    EXPECT_EQ(summary.find(" pack=0 "), std::string::npos) << summary;
}

TEST_F(VideoSenderTest, SendsOnlyAKeyframeAfterADroppedFrame) {
    ASSERT_TRUE(send(true, 110'000));
    while (session.outbox->queued_bytes() < 100'000) std::this_thread::sleep_for(1ms);
    EXPECT_FALSE(send(false)) << "the backlog is too large";
    take_chunks();
    EXPECT_FALSE(send(false)) << "depends on the dropped frame";
    EXPECT_TRUE(send(true));
    EXPECT_TRUE(send(false));
    EXPECT_EQ(sender.dropped_total(), 2U);

    EXPECT_FALSE(send(true, 25'000'000)) << "exceeds the budget of one second";
    EXPECT_FALSE(send(false));
}

TEST_F(VideoSenderTest, ReconnectedControllerGetsAKeyframeFirst) {
    ASSERT_TRUE(send(true));
    ASSERT_TRUE(send(false));
    sender.restart(spawn_video_pacer(session.listener).value());
    EXPECT_FALSE(send(false)) << "depends on frames that the new decoder doesn't know";
    EXPECT_TRUE(send(true));
}

TEST_F(VideoSenderTest, SendsSpareCopiesIfRepairsWouldTakeLong) {
    UdpController controller(now);
    VideoSender& over_udp = controller.sender;
    std::uint64_t sent_bytes = 0;
    const auto packets_of_a_frame = [&](Duration round_trip, std::uint16_t loss_permille, bool keyframe) {
        video.qos.reset_path(now, sent_bytes);
        for (int i = 0; i < 50; ++i) {
            now += 1s;
            const auto probe = video.qos.next_probe(now, sent_bytes += 50'000).value();
            now += round_trip;
            video.qos.on_probe_reply(probe.reply_with_loss(loss_permille), now);
        }
        EXPECT_TRUE(over_udp.send(video, {Bytes(5000, 1), 1, keyframe}, stages, now += 1s));
        return controller.received_packets();
    };
    EXPECT_EQ(packets_of_a_frame(300ms, 0, true), 4);
    EXPECT_EQ(packets_of_a_frame(300ms, 20, true), 4 + 2 + 4);
    EXPECT_EQ(packets_of_a_frame(300ms, 20, false), 4 + 4 + 4);
    EXPECT_EQ(packets_of_a_frame(300ms, 0, false), 4);
    EXPECT_EQ(packets_of_a_frame(5ms, 20, false), 4) << "repairs are fast enough";
}

TEST_F(VideoSenderTest, AudioIsSentTwiceUntilThePacketLossIsKnown) {
    UdpController controller(now);
    VideoSender& over_udp = controller.sender;
    BandwidthEstimator bandwidth(now);
    bandwidth.probe_sent(1, 100'000, now);
    bandwidth.answered(1, 0, now += 20ms);
    ASSERT_TRUE(bandwidth.known());
    EXPECT_TRUE(over_udp.should_send_audio_twice(bandwidth, now));
    EXPECT_FALSE(over_udp.should_send_audio_twice(bandwidth, now + 3s));
    EXPECT_FALSE(sender.should_send_audio_twice(bandwidth, now)) << "a relay stream loses no packets";
}

TEST_F(VideoSenderTest, ResendsMissingChunksButIgnoresRepeatedRequests) {
    UdpController controller(now);
    VideoSender& over_udp = controller.sender;

    ASSERT_TRUE(over_udp.send(video, {Bytes(5000, 1), 1, true}, stages, now));
    EXPECT_EQ(controller.received_packets(), 4 + 2) << "one parity chunk per two chunks";
    const protocol::VideoRepairNack nack{{{.frame_id = 1, .offset = 1300, .length = 2000}}};
    ASSERT_TRUE(over_udp.repair(nack, video, now));
    EXPECT_EQ(controller.received_packets(), 2);
    ASSERT_TRUE(over_udp.repair(nack, video, now + 30ms));
    EXPECT_EQ(controller.received_packets(), 0) << "the chunks are still in flight";
    ASSERT_TRUE(over_udp.repair(nack, video, now + 40ms));
    EXPECT_EQ(controller.received_packets(), 2);

    ASSERT_TRUE(over_udp.send(video, {Bytes(1000, 1), 2, true}, stages, now + 1s));
    EXPECT_EQ(controller.received_packets(), 2) << "one chunk has no parity";
    ASSERT_TRUE(over_udp.repair(nack, video, now + 1s));
    EXPECT_EQ(controller.received_packets(), 0) << "chunks before a keyframe are no longer needed";

    over_udp.pacer().set_pace(10'000);
    ASSERT_TRUE(over_udp.send(video, {Bytes(20'000, 1), 3, true}, stages, now + 2s));
    const protocol::VideoRepairNack rest{{{.frame_id = 3, .offset = 10'000, .length = 10'000}}};
    ASSERT_TRUE(over_udp.repair(rest, video, now + 2s));
    EXPECT_EQ(over_udp.pacer().repair_budget(), VideoPacer::kMaxRepairBytes) << "not sent yet";
}

TEST_F(VideoSenderTest, PacketsThatARepairOvertakesAreStillAccepted) {
    constexpr int kChunks = 200;
    UdpController controller(now);
    VideoSender& over_udp = controller.sender;
    ASSERT_TRUE(over_udp.send(video, {Bytes(30'000, 1), 1, true}, stages, now));
    controller.accepted_packets();
    const auto probe = video.qos.next_probe(now, 1'000'000).value();
    video.qos.on_probe_reply(probe.reply_with_loss(0), now += 10ms);

    over_udp.pacer().set_pace(1'000'000);
    const Bytes large(kChunks * protocol::VideoChunkPacket::kMaxDataLen, 1);
    ASSERT_TRUE(over_udp.send(video, {large, 2, false}, stages, now));
    std::this_thread::sleep_for(20ms);
    ASSERT_TRUE(over_udp.repair({{{.frame_id = 2, .offset = 0, .length = 1}}}, video, now + 1s));
    EXPECT_EQ(controller.accepted_packets(), kChunks + 1);
}

TEST_F(VideoSenderTest, RepairsTheFirstVideoFrameOnlyAfterAProbeReply) {
    UdpController controller(now);
    VideoSender& over_udp = controller.sender;
    ASSERT_TRUE(video.qos.next_probe(now));
    ASSERT_TRUE(over_udp.send(video, {Bytes(32'000, 1), 1, true}, stages, now));
    ASSERT_GT(controller.received_packets(), 0);
    const auto probe = video.qos.next_probe(now + 50ms, 50'000).value();

    const protocol::VideoRepairNack end{{{.frame_id = 1, .offset = 20'000, .length = 12'000}}};
    ASSERT_TRUE(over_udp.repair(end, video, now + 100ms));
    EXPECT_EQ(controller.received_packets(), 0);
    video.qos.on_probe_reply(probe.reply_with_loss(0), now + 1s);
    ASSERT_TRUE(over_udp.repair(end, video, now + 1s));
    EXPECT_GT(controller.received_packets(), 0);
}

TEST_F(VideoSenderTest, SendsAKeyframeIfRepairsWouldTakeTooLong) {
    UdpController controller(now);
    VideoSender& over_udp = controller.sender;
    const auto is_repaired = [&](std::uint64_t frame_id) {
        const protocol::VideoRepairNack nack{{{.frame_id = frame_id, .offset = 0, .length = 1}}};
        EXPECT_TRUE(over_udp.repair(nack, video, now += 1s));
        return controller.received_packets() > 0;
    };
    over_udp.pacer().set_pace(BandwidthEstimator::kFirstBytesPerSecond);
    for (const bool keyframe : {true, false, false}) {
        ASSERT_TRUE(over_udp.send(video, {Bytes(50'000, 1), 1, keyframe}, stages, now));
        ASSERT_GT(controller.received_packets(), 0);
    }
    EXPECT_TRUE(is_repaired(2));

    const auto probe = video.qos.next_probe(now, 150'000).value();
    video.qos.on_probe_reply(probe.reply_with_loss(0), now += 6s);  // 150 kB in 6 seconds
    EXPECT_TRUE(is_repaired(1)) << "another keyframe wouldn't arrive sooner";
    EXPECT_TRUE(is_repaired(3));
    const SharedFrame picture = video.pipeline.capture.frames->recv_until(base::monotonic_now() + 10s);
    ASSERT_TRUE(video.pipeline.encoder->encode(*picture));
    ASSERT_FALSE(video.pipeline.encoder->keyframe_requested());
    EXPECT_FALSE(is_repaired(2));
    EXPECT_TRUE(video.pipeline.encoder->keyframe_requested());
    EXPECT_FALSE(over_udp.send(video, {Bytes(1000, 1), 1, false}, stages, now).value() > 0);
    EXPECT_TRUE(over_udp.send(video, {Bytes(1000, 1), 1, true}, stages, now).value() > 0);
    EXPECT_TRUE(is_repaired(4));
}

TEST_F(VideoSenderTest, RepairsNothingWhileASlowNetworkIsBusy) {
    UdpController controller(now);
    VideoSender& over_udp = controller.sender;
    const auto send_probe = [&](Instant at) {
        return video.qos.next_probe(at, controller.link.listener.sent_bytes()).value();
    };
    const auto answer = [&](const protocol::TestDelayBody& probe, Instant at) {
        video.qos.on_probe_reply(probe.reply_with_loss(0), at);
    };
    answer(send_probe(now), now + 10ms);
    ASSERT_TRUE(over_udp.send(video, {Bytes(32'000, 1), 1, true}, stages, now));
    ASSERT_GT(controller.received_packets(), 0);
    answer(send_probe(now + 100ms), now + 1600ms);
    ASSERT_TRUE(video.qos.bandwidth().known());

    ASSERT_TRUE(over_udp.send(video, {Bytes(20'000, 1), 2, false}, stages, now + 2s));
    ASSERT_GT(controller.received_packets(), 0);
    const auto last_probe = send_probe(now + 2s);
    const protocol::VideoRepairNack missing{{{.frame_id = 2, .offset = 0, .length = 20'000}}};
    ASSERT_TRUE(over_udp.repair(missing, video, now + 2100ms));
    EXPECT_EQ(controller.received_packets(), 0) << "the chunks are still in flight";
    answer(last_probe, now + 3s);
    ASSERT_TRUE(over_udp.repair(missing, video, now + 4s));
    EXPECT_GT(controller.received_packets(), 0);
}

}  // namespace
}  // namespace quillomar::host
