#include "client/session/session_io.h"

#include <atomic>

#include "base/testing/eventually.h"
#include "base/testing/scoped_descriptor_exhaustion.h"
#include "client/testing/live_host.h"
#include "protocol/control/test_delay.h"

namespace quillomar::client {
namespace {

using namespace protocol;
using testing::LiveHost;

/// The test takes the place of the decode worker.
struct SessionIo : ::testing::Test {
    LiveHost host;
    EstablishedConnection connection = host.connection();
    const OutboundArbiter outbound =
        OutboundArbiter::spawn(connection.transport->clone_sender(), std::move(connection.keys.to_host),
                               connection.connection_id)
            .value();
    std::shared_ptr<SessionState> state = std::make_shared<SessionState>(ConnectionPath::Direct, outbound);
    std::shared_ptr<DecodeJobs> jobs = std::make_shared<DecodeJobs>(kDecodeJobs);
    std::shared_ptr<DecodedFrameResults> results =
        std::make_shared<DecodedFrameResults>(kDecodedFrameResults);
    std::atomic<Duration> suspended = Duration{};
    base::Thread loop;

    SessionIoOwner::Setup setup(Duration silence_limit = 10s, Duration stall_after = 4s) {
        return {.transport = std::move(connection.transport),
                .to_controller = std::move(connection.keys.to_controller),
                .outbound = outbound,
                .state = state,
                .jobs = jobs,
                .results = results,
                .downlink_silence_limit = silence_limit,
                .video_stall_after = stall_after,
                .time_suspended = [this] { return suspended.load(); }};
    }
    std::optional<LinkLossReason> end_reason() {
        return state->inbound.read([](auto& inbound) { return inbound.end_reason; });
    }
    void start(Duration silence_limit = 10s, Duration stall_after = 4s) {
        loop = SessionIoOwner::spawn(setup(silence_limit, stall_after)).value();
    }
    ~SessionIo() override {
        state->closing.request_stop();
        loop.join();
    }

    Packer packer{VideoCodec::Vp9};
    VideoRepairHistory history;
    std::uint64_t sent_us = 1'000'000;

    /// Sends chunks again until the client requests no more.
    void repair(Duration timeout) {
        while (auto frame = host.receive(PayloadType::VideoRepair, timeout)) {
            const VideoRepairNack nack = VideoRepairNack::decode(frame->payload).value();
            for (const VideoRepairRequest& range : nack.requests) {
                for (const VideoChunkPacket& chunk : history.chunks_covering(range))
                    host.send_chunk(chunk, sent_us);
            }
        }
    }
};

Bytes encoded_frame(std::size_t number) {
    Bytes bytes(3000 + 500 * number);
    for (std::size_t i = 0; i < bytes.size(); ++i)
        bytes[i] = static_cast<std::uint8_t>(i * number + (i >> 8));
    return bytes;
}

TEST_F(SessionIo, RepairsVideoOnALossyNetwork) {
    start();
    int datagrams = 0;
    host.loses = [&](const LiveHost::Frame&) { return ++datagrams % 4 == 0; };
    constexpr std::size_t kFrames = 12;
    for (std::size_t i = 0; i < kFrames; ++i) {
        sent_us += 16'667;
        const Bytes encoded = encoded_frame(i);
        const ChunkedFrame frame = packer.packetize_frame(encoded, i == 0, sent_us).value();
        history.insert(frame);
        for (std::size_t chunk = frame.size(); chunk-- > 0;)
            host.send_chunk(frame[chunk], sent_us);  // in the wrong order
    }
    repair(200ms);

    for (std::size_t i = 0; i < kFrames; ++i) {
        const auto job = jobs->try_recv();
        ASSERT_TRUE(job) << i;
        ASSERT_EQ(job->frame.frame_id, i + 1);
        const ByteView bytes = job->frame.encoded();
        EXPECT_EQ(to_bytes(bytes), encoded_frame(i)) << i;
    }
}

TEST_F(SessionIo, ChunksThatAreOnlyLateDontCountAsLost) {
    start();
    const Bytes encoded = encoded_frame(0);
    const auto reported_loss = [&](bool lost) {
        const ChunkedFrame frame = packer.packetize_frame(encoded, false, sent_us).value();
        host.send_chunk(frame[0], sent_us);
        host.loses = [=](const LiveHost::Frame&) { return lost; };
        if (lost) host.send_chunk(frame[1], sent_us);
        host.loses = [](const LiveHost::Frame&) { return false; };
        if (lost) host.send_chunk(frame[2], sent_us);
        EXPECT_TRUE(host.receive(PayloadType::VideoRepair));
        if (!lost) host.send_chunk(frame[1], sent_us);
        if (!lost) host.send_chunk(frame[2], sent_us);
        host.send(PayloadType::ControlTestDelay, TestDelayBody{.probe_id = 5}.encode());
        return TestDelayBody::decode(host.receive(PayloadType::ControlTestDelay).value().payload)
            ->loss_permille;
    };
    const ChunkedFrame first = packer.packetize_frame(encoded, true, sent_us).value();
    for (std::size_t chunk = 0; chunk < first.size(); ++chunk) host.send_chunk(first[chunk], sent_us);
    EXPECT_EQ(reported_loss(false), 0);
    EXPECT_GT(reported_loss(true), 0);
}

TEST_F(SessionIo, RequestsAKeyframeWhenTheDecoderFallsBehind) {
    start();
    const Bytes encoded = encoded_frame(0);
    for (int i = 0; i < 40; ++i) {
        const ChunkedFrame frame = packer.packetize_frame(encoded, i == 0, sent_us).value();
        for (std::size_t chunk = 0; chunk < frame.size(); ++chunk) host.send_chunk(frame[chunk], sent_us);
    }
    const auto request = host.receive(PayloadType::ControlVideoOptions);
    ASSERT_TRUE(request);
    EXPECT_EQ(VideoOptionsBody::decode(request->payload)->flags, VideoOptionsBody::kKeyframe);
}

TEST_F(SessionIo, RequestsAKeyframeIfAudioArrivesButNoVideo) {
    start(10s, 1100ms);
    const Instant started = base::monotonic_now();
    bool keeps_alive = false;
    std::optional<Frame> received;
    while (!received || received->payload_type != PayloadType::ControlVideoOptions) {
        ASSERT_LT(base::monotonic_now() - started, testing::kTimeout);
        host.send(PayloadType::AudioOpus, Bytes(20), Channel::Audio);
        received = host.receive(10ms);
        keeps_alive |= received && received->payload_type == PayloadType::ControlPing;
    }
    EXPECT_EQ(VideoOptionsBody::decode(received->payload)->flags, VideoOptionsBody::kKeyframe);
    EXPECT_GE(base::monotonic_now() - started, 1s);
    EXPECT_TRUE(keeps_alive);
}

TEST_F(SessionIo, WaitsForABusyHostToAcknowledgeInput) {
    const Instant almost_too_long_ago = base::monotonic_now() - 5800ms;
    state->input.change([&](InputPendingWindow& window) {
        window.record(Bytes(10), 1, almost_too_long_ago);
        window.take_sendable(almost_too_long_ago);
    });
    host.send(PayloadType::ControlPing, {}, Channel::File);
    start();
    std::this_thread::sleep_for(400ms);
    EXPECT_FALSE(end_reason());
    state->input.change([](InputPendingWindow& window) { window.ack_cumulative(1, Instant()); });
}

TEST_F(SessionIo, WaitsForABusyHostToAnswerAfterAChangeOfAddresses) {
    struct NewAddress : transport::UdpFrameTransport {
        using UdpFrameTransport::UdpFrameTransport;
        std::optional<transport::SourceAddresses> source_addresses() const override {
            return transport::SourceAddresses{base::IpAddress::v4(10, 0, 0, checks_++ == 0 ? 1 : 2), true};
        }
        mutable int checks_ = 0;
    };
    connection.transport = host.connection<NewAddress>().transport;
    start();
    for (int i = 0; i < 7; ++i) {
        std::this_thread::sleep_for(500ms);
        host.send(PayloadType::ControlPing, {}, Channel::File);
    }
    EXPECT_FALSE(end_reason());
    const bool ended = state->inbound.wait_until(base::monotonic_now() + 4s,
                                                 [](auto& inbound) { return inbound.session_ended; });
    EXPECT_TRUE(ended) << "the host is no longer busy, but doesn't answer";
}

TEST_F(SessionIo, DeliversAFrameAsSoonAsItIsDecoded) {
    start();
    std::this_thread::sleep_for(30ms);
    EXPECT_TRUE(testing::takes_less_than(10ms, [&] {
        results->try_send(decode_result::Picture{});
        EXPECT_TRUE(state->video.newest_frame.wait_until(
            base::monotonic_now() + testing::kTimeout,
            [](auto& newest) { return std::exchange(newest, std::nullopt).has_value(); }));
    }));
}

TEST_F(SessionIo, FailsToStartWithoutFreeDescriptors) {
    const testing::ScopedDescriptorExhaustion none;
    const auto started = SessionIoOwner::spawn(setup());
    ASSERT_FALSE(started);
    EXPECT_TRUE(std::holds_alternative<transport::connect_error::Io>(started.error()));
}

TEST_F(SessionIo, EndsImmediatelyAfterTheComputerSleptTooLong) {
    start();
    suspended = 29s;
    std::this_thread::sleep_for(200ms);
    EXPECT_FALSE(end_reason());
    suspended = 29s + 31s;
    const bool ended = state->inbound.wait_until(base::monotonic_now() + testing::kTimeout,
                                                 [](auto& inbound) { return inbound.session_ended; });
    EXPECT_TRUE(ended);
    EXPECT_EQ(base::debug(end_reason()).substr(0, 20), "Some(DownlinkSilent(");
}

TEST_F(SessionIo, TimesOutIfOnlyForgedFramesArrive) {
    start(300ms);
    for (int i = 0; i < 50 && !state->inbound.read([](auto& inbound) { return inbound.session_ended; });
         ++i) {
        LiveHost::Frame forged;
        forged.connection_id = LiveHost::kConnectionId;
        forged.seq = 1000;
        forged.flags = i % 2 == 0 ? 0 : LiveHost::Frame::kFlagEncrypted;
        forged.payload.resize(40);
        host.send_raw(forged.encode().value());
        std::this_thread::sleep_for(20ms);
    }
    loop.join();
    const auto reason = end_reason();
    ASSERT_TRUE(reason);
    EXPECT_TRUE(std::holds_alternative<link_loss::DownlinkSilent>(*reason));
    EXPECT_TRUE(jobs->closed());
    EXPECT_FALSE(outbound.send(OutboundLane::Control, {}));
}

}  // namespace
}  // namespace quillomar::client
