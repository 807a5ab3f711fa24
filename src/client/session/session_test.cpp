#include "client/session/session.h"

#include <gmock/gmock.h>

#include <future>
#include <map>
#include <set>

#include "base/testing/eventually.h"
#include "client/testing/live_host.h"
#include "codec/opus_codec.h"
#include "codec/video_encoder.h"
#include "platform/testing/fake_sound_output.h"
#include "protocol/audio/audio_packets.h"
#include "protocol/input/input_ack.h"

namespace quillomar::client {
namespace {

using namespace protocol;
using testing::LiveHost;

InputEventPacket key(std::uint32_t usage, KeyEventAction action) {
    return {.event_id = 1'700'000'000'000'000, .body = KeyboardPayload{.hid_usage = usage, .action = action}};
}
InputEventPacket pointer(PointerAction action) {
    return {.event_id = 1'700'000'000'000, .body = MousePayload{.action = action, .x = 5 << 16}};
}

struct LiveSession : ::testing::Test {
    LiveHost host;
    std::shared_ptr<testing::FakeSoundOutput> sound = std::make_shared<testing::FakeSoundOutput>();
    std::unique_ptr<Session> session = Session::start(host.connection(), sound).value();

    using Started = std::expected<AckBody, transport::ConnectError>;
    std::future<Started> start(const HostFloorPolicy& policy = {}, Duration timeout = testing::kTimeout) {
        return std::async(std::launch::async,
                          [=, this] { return session->start_data_plane(1920, 1080, policy, timeout); });
    }
    void echo_ping() {
        const Bytes ping = host.receive(PayloadType::ControlPing).value().payload;
        host.send(PayloadType::ControlPing, ping);
    }
    void accept_display(AckResult result = AckResult::AcceptedExact) {
        const Bytes payload = host.receive(PayloadType::DisplayCapabilityHint).value().payload;
        const HintBody hint = HintBody::decode(payload).value();
        EXPECT_EQ(hint.physical_width, 3840u);
        AckBody ack;
        ack.hint_id = hint.hint_id;
        ack.width = 1600;
        ack.height = 900;
        ack.result_code = result;
        host.send(PayloadType::DisplayCapabilityAck, ack.encode());
    }
    void report_version(HostVersion version) {
        host.send(PayloadType::ControlHostInfo, HostInfoBody{.version = version}.encode());
    }
    void begin() {
        auto started = start();
        echo_ping();
        accept_display();
        ASSERT_TRUE(started.get());
    }

    std::optional<std::uint64_t> receive_event(Duration timeout = testing::kTimeout) {
        auto frame = host.receive(PayloadType::InputEvent, timeout);
        if (!frame) return std::nullopt;
        EXPECT_EQ(frame->channel, Channel::Input);
        EXPECT_EQ(frame->stream_id, 1);
        return InputEventPacket::decode(frame->payload).value().event_id;
    }
    void acknowledge(std::uint64_t last_event_id) {
        host.send(PayloadType::InputAck,
                  InputAck{.first_event_id = 1, .last_event_id = last_event_id}.encode().value(),
                  Channel::Input);
    }
    std::string send(const SessionCommand& command) {
        auto sent = session->command_sender().send(command);
        return sent ? "ok" : transport::message(sent.error());
    }
};

TEST_F(LiveSession, StartsWhenItsFirstMessagesAreLost) {
    EXPECT_EQ(send(session_command::Input{key(4, KeyEventAction::Down)}),
              "protocol: host version check has not accepted this host yet: no input or media before "
              "start_data_plane");
    auto started = start();
    ASSERT_TRUE(host.receive(PayloadType::ControlPing));
    echo_ping();
    ASSERT_TRUE(host.receive(PayloadType::DisplayCapabilityHint));
    accept_display();
    EXPECT_EQ(started.get().value().width, 1600u);
    EXPECT_EQ(send(session_command::Input{key(4, KeyEventAction::Down)}), "ok");
}

TEST_F(LiveSession, HostThatRequiresAPasswordRefusesTheController) {
    auto started = start();
    ASSERT_TRUE(host.receive(PayloadType::ControlPing));
    host.send(PayloadType::ControlClose,
              protocol::ControlCloseBody{protocol::ControlCloseBody::kPasswordRequired, 0}.encode());
    EXPECT_EQ(transport::message(started.get().error()), "authorization denied: host_authorization_denied");
}

TEST_F(LiveSession, HostThatCantStartTheSessionDoesntDenyTheAuthorization) {
    auto started = start();
    ASSERT_TRUE(host.receive(PayloadType::ControlPing));
    host.send(PayloadType::ControlClose, Bytes(4));
    EXPECT_EQ(transport::message(started.get().error()),
              "protocol: session closed before the host version check completed");
}

TEST_F(LiveSession, StartsWhenThePingReplyIsLost) {
    auto started = start();
    accept_display();
    EXPECT_TRUE(started.get());
}

TEST_F(LiveSession, StartsDespiteHeavyPacketLoss) {
    auto started = start();
    echo_ping();
    for (int lost = 0; lost < 8; ++lost) ASSERT_TRUE(host.receive(PayloadType::DisplayCapabilityHint));
    accept_display();
    EXPECT_TRUE(started.get());
}

TEST_F(LiveSession, FailsToStartWhenTheHostRefusesTheDisplay) {
    auto started = start({}, 300ms);
    echo_ping();
    accept_display(AckResult::RejectedLocked);
    EXPECT_EQ(transport::message(started.get().error()), "protocol: display capability ack timeout");
}

TEST_F(LiveSession, RejectsAHostBelowTheMinimumVersion) {
    auto started = start({.enforce = true, .floor = {4, 1, 28}});
    echo_ping();
    accept_display();
    report_version({4, 1, 27});
    EXPECT_THAT(transport::message(started.get().error()),
                ::testing::HasSubstr("version is 4.1.27 (reported)"));
    EXPECT_EQ(session->link_status().lost, LinkLossReason(link_loss::RefusedByClient{}));
    EXPECT_EQ(send(session_command::Input{key(4, KeyEventAction::Down)}),
              "protocol: host version check refused this host: no input or media");
    session.reset();
    int goodbyes = 0;
    while (const auto close = host.receive(PayloadType::ControlClose, 100ms)) {
        ++goodbyes;
        EXPECT_EQ(ControlCloseBody::decode(close->payload).code, ControlCloseBody::kHostBelowVersionFloor);
    }
    EXPECT_GE(goodbyes, 2);
}

TEST_F(LiveSession, ShowsTheHostsScreenWithThePointer) {
    constexpr std::uint32_t kWidth = 64, kHeight = 48;
    EXPECT_FALSE(session->receive_video_frame_bounded(1ms)) << "the host isn't accepted yet";
    begin();

    platform::CapturedFrame desktop;
    desktop.pixels = std::make_shared<const Bytes>(kWidth * kHeight * 4, 200);
    desktop.width = kWidth;
    desktop.height = kHeight;
    auto encoder =
        codec::create_encoder({kWidth, kHeight, codec::encoder_settings_for(kWidth, kHeight, 1)}).value();
    ASSERT_TRUE(encoder->encode(desktop));
    const Bytes encoded = encoder->collect().value().value().data;

    host.send(PayloadType::ControlCursorPosition, CursorPosition{7, 8}.encode());
    Packer packer(VideoCodec::Vp9);
    const ChunkedFrame frame = packer.packetize_frame(encoded, true, 99).value();
    for (std::size_t i = 0; i < frame.size(); ++i) host.send_chunk(frame[i], 99);

    const VideoFrame shown = session->receive_video_frame_bounded(testing::kTimeout).value().value();
    EXPECT_EQ(shown.picture.width, kWidth);
    EXPECT_NEAR(shown.picture.bgra->at(0), 200, 4);
    EXPECT_EQ(shown.captured_us, 99u);
    EXPECT_EQ(shown.context.cursor_position, (CursorPosition{7, 8}));
    EXPECT_EQ(shown.context.display->width, 1600u);
    EXPECT_EQ(session->receive_video_frame_bounded(1ms).value().has_value(), false);
}

TEST_F(LiveSession, PlaysAudioOnceTheHostIsAccepted) {
    auto encoder = codec::OpusEncoder::create(64'000).value();
    const auto send_second = [&] {
        std::vector<float> loud(codec::kAudioFrameSamples);
        for (std::size_t i = 0; i < loud.size(); ++i) loud[i] = i % 100 < 50 ? 0.5F : -0.5F;
        for (std::uint64_t i = 1; i <= 50; ++i) {
            const auto packet = AudioOpusPacket::captured(i, 1000, encoder.encode(loud).value());
            host.send(PayloadType::AudioOpus, packet.encode().value(), Channel::Audio);
        }
    };
    const auto wait_for = [&](AudioCount what, std::uint64_t count) {
        while (session->audio_status().count(what) < count) std::this_thread::sleep_for(1ms);
    };
    while (session->audio_status().state != AudioState::Playing) std::this_thread::sleep_for(1ms);
    send_second();
    wait_for(AudioCount::PacketsReceived, 50);
    EXPECT_EQ(session->audio_status().count(AudioCount::PacketsAccepted), 0u);
    begin();
    send_second();
    wait_for(AudioCount::PacketsDecoded, 25);
    EXPECT_GT(std::ranges::max(sound->receive(9600)), 0.2F);
}

TEST_F(LiveSession, RepeatsInputUntilTheHostAcknowledgesIt) {
    begin();
    for (auto& event : {key(4, KeyEventAction::Down), pointer(PointerAction::Move),
                        pointer(PointerAction::ButtonDown), key(4, KeyEventAction::Up)}) {
        ASSERT_EQ(send(session_command::Input{event}), "ok");
    }
    constexpr std::uint64_t kMove = 1'700'000'000'000;
    std::vector<std::optional<std::uint64_t>> events;
    while (events.size() < 4) {
        const auto event = receive_event();
        ASSERT_TRUE(event);
        if (std::ranges::count(events, event) == 0)
            events.push_back(event);  // the first ones may be repeated already
    }
    EXPECT_THAT(events, ::testing::ElementsAre(1u, kMove, 2u, 3u));
    acknowledge(1);
    for (const std::uint64_t repeated : {2, 3}) {
        std::optional<std::uint64_t> event;
        do {
            event = receive_event();
            ASSERT_TRUE(event);
            EXPECT_NE(event, kMove);
        } while (event != repeated);
    }
    acknowledge(3);
    int in_flight = 0;
    while (receive_event(500ms)) ASSERT_LT(++in_flight, 5);
    EXPECT_TRUE(session->video_runtime_stats().counts.round_trip);
}

TEST_F(LiveSession, HeldKeyDoesntRepeatWhileTheHostIsUnreachable) {
    constexpr std::uint32_t kBackspace = 42;
    begin();
    InputEventPacket press = key(kBackspace, KeyEventAction::Down);
    ASSERT_EQ(send(session_command::Input{press}), "ok");
    std::this_thread::sleep_for(1s);
    std::get<KeyboardPayload>(press.body).repeated = 1;
    for (int i = 0; i < 30; ++i) ASSERT_EQ(send(session_command::Input{press}), "ok");
    ASSERT_EQ(send(session_command::Input{key(kBackspace, KeyEventAction::Up)}), "ok");
    InputEventPacket next;
    while (next.event_id < 2)
        next = InputEventPacket::decode(host.receive(PayloadType::InputEvent).value().payload).value();
    EXPECT_EQ(std::get<KeyboardPayload>(next.body).action, KeyEventAction::Up);
}

TEST_F(LiveSession, SendsALongTextWholeAndInOrder) {
    constexpr std::uint32_t kCharacters = 10'000;
    begin();
    for (std::uint32_t i = 1; i <= kCharacters; ++i)
        ASSERT_EQ(send(session_command::Input{key(i, KeyEventAction::Down)}), "ok") << i;
    std::set<std::uint64_t> received;
    for (std::uint64_t missing = 1; missing <= kCharacters;) {
        const auto frame = host.receive(PayloadType::InputEvent);
        ASSERT_TRUE(frame) << "only " << missing - 1 << " characters have arrived";
        const InputEventPacket event = InputEventPacket::decode(frame->payload).value();
        EXPECT_EQ(std::get<KeyboardPayload>(event.body).hid_usage, event.event_id);
        received.insert(event.event_id);
        while (received.contains(missing)) ++missing;
        acknowledge(missing - 1);
        // The session would end after ten seconds without other messages.
        if (received.size() % 100 == 0) host.send(PayloadType::ControlPing, Bytes(8));
    }
}

TEST_F(LiveSession, InputTimeoutStartsFromTheMeasuredRoundTrip) {
    auto started = start();
    std::this_thread::sleep_for(400ms);  // a slow network
    echo_ping();
    accept_display();
    ASSERT_TRUE(started.get());
    const Instant first = base::monotonic_now();
    ASSERT_EQ(send(session_command::Input{key(4, KeyEventAction::Down)}), "ok");
    ASSERT_TRUE(receive_event());
    ASSERT_TRUE(receive_event());
    EXPECT_GT(base::monotonic_now() - first, 700ms) << "the first event may still be in flight";
}

TEST_F(LiveSession, ReportsWhyTheHostEndedIt) {
    host.send(PayloadType::ControlClose, ControlCloseBody{.code = 7, .detail = 2}.encode());
    ASSERT_TRUE(host.receive(PayloadType::ControlClose));
    EXPECT_TRUE(host.receive(PayloadType::ControlClose))
        << "sent repeatedly, because a datagram can get lost";
    EXPECT_EQ(session->link_status().lost,
              LinkLossReason(link_loss::HostScreenUnavailable{CaptureUnavailableKind::DesktopInaccessible}));
}

TEST_F(LiveSession, OtherEventsEndTheWaitForAFrameOnce) {
    begin();
    report_version({});
    SupportedResolutionsBody resolutions;
    resolutions.modes = {{.width = 800, .height = 600}};
    resolutions.original_width = resolutions.current_width = 800;
    resolutions.original_height = resolutions.current_height = 600;
    const struct {
        PayloadType type;
        Bytes payload;
        std::function<bool()> take;
    } cases[] = {
        {PayloadType::DisplaySizeChanged,
         DisplaySizeChangedBody{.width = 800, .height = 600}.encode().value(),
         [&] { return session->take_display_size_changed().has_value(); }},
        {PayloadType::ControlSupportedResolutions, resolutions.encode().value(),
         [&] { return session->take_supported_resolutions().has_value(); }},
        {PayloadType::ClipboardText, ClipboardPayload::new_text("copied").value().encode().value(),
         [&] { return session->take_clipboard_text() == "copied"; }},
        {PayloadType::ControlClose, ControlCloseBody{}.encode(),
         [&] { return session->link_status().lost.has_value(); }},
    };
    for (const auto& one : cases) {
        SCOPED_TRACE(base::debug(one.type));
        auto poll = std::async(std::launch::async,
                               [&] { return session->receive_video_frame_bounded(testing::kTimeout); });
        EXPECT_EQ(poll.wait_for(20ms), std::future_status::timeout);
        host.send(one.type, one.payload);
        ASSERT_EQ(poll.wait_for(testing::kTimeout), std::future_status::ready);
        EXPECT_TRUE(one.take());
    }
}

TEST_F(LiveSession, CloseNotifiesTheHostBeforeReturning) {
    begin();
    session->close();
    EXPECT_EQ(send(session_command::Clipboard{"too late"}), "protocol: session disconnected");
    EXPECT_EQ(send(session_command::Close{}), "protocol: outbound arbiter stopped");
    EXPECT_TRUE(host.receive(PayloadType::ControlClose, 1ms));
}

TEST_F(LiveSession, ClosesAfterTheHostHasReceivedAllInput) {
    begin();
    ASSERT_EQ(send(session_command::Input{key(4, KeyEventAction::Down)}), "ok");
    EXPECT_EQ(receive_event(), 1u);  // gets lost
    const auto closed = std::async(std::launch::async, [&] { session->close(); });
    EXPECT_EQ(receive_event(), 1u);
    acknowledge(1);
    EXPECT_TRUE(host.receive(PayloadType::ControlClose));
    closed.wait();
}

TEST_F(LiveSession, GivesABusyHostTimeToReceiveAllInput) {
    begin();
    ASSERT_EQ(send(session_command::Input{key(4, KeyEventAction::Down)}), "ok");
    const auto closed = std::async(std::launch::async, [&] { session->close(); });
    for (const Instant end = base::monotonic_now() + 3500ms; base::monotonic_now() < end;) {
        host.send(PayloadType::ControlPing, {});
        const auto frame = host.receive(500ms);
        ASSERT_TRUE(!frame || frame->payload_type != PayloadType::ControlClose) << "the key press is lost";
    }
    acknowledge(1);
    EXPECT_TRUE(host.receive(PayloadType::ControlClose));
    closed.wait();
}

TEST_F(LiveSession, NotifiesTheHostWhenDestroyed) {
    session.reset();
    int goodbyes = 0;
    while (host.receive(PayloadType::ControlClose, 100ms)) ++goodbyes;
    EXPECT_GE(goodbyes, 2);
}

/// A stream on which sending blocks, because the peer doesn't read.
class UnreadStream : public transport::FrameTransport {
 public:
    using End = std::shared_ptr<base::Guarded<bool>>;
    explicit UnreadStream(End ended) : ended_(std::move(ended)) {}

    Outcome<transport::ConnectError> send_frame(const Frame&) override {
        ended_->wait_until(base::monotonic_now() + testing::kTimeout, [](bool ended) { return ended; });
        return fail(transport::connect_error::Protocol{"the stream is over"});
    }
    std::unique_ptr<transport::FrameSender> clone_sender() const override {
        return std::make_unique<UnreadStream>(ended_);
    }
    std::expected<bool, transport::ConnectError> recv_frame_with_timeout(Frame&, Duration) override {
        return false;
    }
    std::expected<transport::DrainedFrame, transport::ConnectError> recv_frame_for_handshake_drain(
        Instant) override {
        return transport::Stray{};
    }
    void shut_down() override { ended_->set(true); }

 private:
    End ended_;
};

TEST(SessionOverAStream, EndsWithinASecondIfThePeerDoesntRead) {
    LiveHost host;
    auto connection = host.connection();
    const auto ended = std::make_shared<base::Guarded<bool>>();
    connection.transport = std::make_unique<UnreadStream>(ended);
    auto session = Session::start(std::move(connection)).value();
    EXPECT_TRUE(session->command_sender().send(session_command::SetDisplayResolution{}));
    session.reset();
    EXPECT_TRUE(ended->wait_until(base::monotonic_now() + 1s, [](bool now) { return now; }));
}

TEST_F(LiveSession, AnswersProbesWithTheLossRate) {
    LiveHost::Frame probe;
    probe.payload_type = PayloadType::ControlTestDelay;
    probe.timestamp_us = 77;
    probe.payload = TestDelayBody{.probe_id = 5, .probe_sent_us = 6}.encode();
    probe.extensions = {{CodecCapabilities::kExtension, CodecCapabilities{0x3E}.encode()}};
    host.send(probe);
    const auto answer = host.receive(PayloadType::ControlTestDelay).value();
    EXPECT_EQ(answer.timestamp_us, 77u);
    const auto body = TestDelayBody::decode(answer.payload).value();
    EXPECT_TRUE(body.is_reply());
    EXPECT_EQ(body.probe_id, 5u);
}

TEST_F(LiveSession, RepeatsRequestsTheHostMayHaveMissed) {
    EXPECT_EQ(send(session_command::SetVisible{false}), "ok");
    EXPECT_EQ(send(session_command::SetDisplayResolution{}), "ok");
    std::map<PayloadType, int> received;
    while (received[PayloadType::ControlVideoOptions] < 2 ||
           received[PayloadType::ControlSetDisplayResolution] < 2) {
        const auto frame = host.receive();
        ASSERT_TRUE(frame);
        ++received[frame->payload_type];
    }
}

TEST_F(LiveSession, HidesAndShowsItsView) {
    auto requested_fps = [&] {
        return VideoOptionsBody::decode(host.receive(PayloadType::ControlVideoOptions).value().payload)
            ->max_fps_milli;
    };
    EXPECT_EQ(send(session_command::SetVisible{true}), "ok");
    EXPECT_EQ(send(session_command::SetVisible{false}), "ok");
    EXPECT_EQ(requested_fps(), 2000);
    EXPECT_EQ(send(session_command::SetVisible{true}), "ok");
    EXPECT_EQ(requested_fps(), 60000);
}

}  // namespace
}  // namespace quillomar::client
