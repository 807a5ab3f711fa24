#include "host/session/controller_worker.h"

#include <set>

#include "base/hex.h"
#include "base/testing/environment.h"
#include "base/testing/eventually.h"
#include "codec/size_fitting.h"
#include "host/passwords/password_hash.h"
#include "host/session/testing/loopback_session.h"
#include "platform/testing/fake_clipboard.h"
#include "protocol/control/control_close.h"
#include "protocol/control/display_negotiation.h"
#include "protocol/control/host_info.h"
#include "protocol/control/video_options.h"
#include "protocol/files/file_messages.h"
#include "protocol/handshake/handshake_records.h"
#include "protocol/input/input_events.h"
#include "protocol/video/video_repair.h"

namespace quillomar::host {
namespace {

using protocol::PayloadType;
using testing::LoopbackController;
using testing::LoopbackDaemon;
using transport::ConnectError;

constexpr Duration kRefused = 1s;  // long enough to show that the host doesn't answer

class ControllerWorkerTest : public ::testing::Test {
 protected:
    ControllerWorkerTest() { trust(controller); }

    void trust(const LoopbackController& trusted) {
        daemon.trust.controllers.push_back({trusted.signer.public_key(), std::nullopt});
    }
    void connect() {
        daemon.run();
        const auto connected = controller.connect();
        ASSERT_TRUE(connected) << base::debug(connected.error());
    }
    /// Ends the session like a controller whose user has closed it.
    static void close(LoopbackController& from) {
        from.send(PayloadType::ControlClose, protocol::ControlCloseBody{0, std::nullopt}.encode());
    }
    static void send_hint(LoopbackController& from, codec::Size window) {
        const protocol::HintBody hint{.hint_id = 7,
                                      .logical_width = window.width,
                                      .logical_height = window.height,
                                      .physical_width = window.width,
                                      .physical_height = window.height,
                                      .monitor_id = "primary"};
        from.send(PayloadType::DisplayCapabilityHint, hint.encode().value());
    }
    static std::string end_reason(LoopbackDaemon& host) {
        const SessionOutcome outcome = host.outcome();
        return outcome ? outcome->end_reason : "error: " + outcome.error().text;
    }
    std::string end_reason() { return end_reason(daemon); }

    LoopbackDaemon daemon;
    LoopbackController controller{daemon};
};

TEST_F(ControllerWorkerTest, StartsOnlyWithAHelloForThisHostFromAVerifiedAddress) {
    const auto hello = [](std::size_t cookie_len) {
        return protocol::build_client_hello_v3({}, {}, Bytes(cookie_len), {}).value();
    };
    struct Case {
        std::uint64_t connection_id;
        PayloadType type;
        Bytes payload;
        std::string_view error;
    };
    daemon.start.connection_id = 7;
    for (const Case& c :
         {Case{7, PayloadType::HsClientAuth, hello(64), "expected HsClientHello, got HsClientAuth"},
          Case{7, PayloadType::HsClientHello, Bytes(135), "ClientHello body wrong length: 135 bytes"},
          Case{7, PayloadType::HsClientHello, hello(63),
               "initial ClientHelloV3 missing verified source-address cookie"},
          Case{
              9, PayloadType::HsClientHello, hello(64),
              "ClientHello connection id 0x0000000000000009 is not this host's; refused before HostHello"}}) {
        protocol::Frame frame;
        frame.connection_id = c.connection_id;
        frame.payload_type = c.type;
        frame.payload = c.payload;
        daemon.inbox->try_send({std::move(frame), {}});
        HostSocket listener(daemon.socket, daemon.inbox);
        const SessionOutcome outcome = controller_worker(listener, daemon.start);
        ASSERT_FALSE(outcome);
        EXPECT_EQ(outcome.error().text, c.error);
    }
}

TEST_F(ControllerWorkerTest, ShowsTheDesktopAndItsChanges) {
    connect();
    EXPECT_TRUE(controller.sees(100));
    daemon.desktop->show(200);
    EXPECT_TRUE(controller.sees(200));
    close(controller);
    EXPECT_EQ(end_reason(), "controller sent ControlClose code=0");
    EXPECT_EQ(daemon.desktop->input_released, 1);

    const auto event = daemon.start.events->try_recv();
    ASSERT_TRUE(event);
    const auto& streaming = std::get<worker_event::Streaming>(*event);
    EXPECT_EQ(streaming.identity, AdmissionIdentity::controller(controller.signer.public_key()));
    EXPECT_EQ(streaming.worker, controller.socket->local_address());
    EXPECT_FALSE(daemon.start.admission->is_live(streaming.admission)) << "the host is free again";
}

TEST_F(ControllerWorkerTest, ControllerCanTypeAndSelectTheCodec) {
    connect();
    ASSERT_TRUE(controller.sees(100));
    const protocol::InputEventPacket key{.event_id = 1, .body = protocol::KeyboardPayload{.hid_usage = 4}};
    controller.send(PayloadType::InputEvent, key.encode().value(), protocol::Channel::Input);
    ASSERT_TRUE(controller.receive(PayloadType::InputAck));
    EXPECT_EQ(daemon.desktop->state().keys.size(), 1U);

    const protocol::VideoOptionsBody wish{.codec = VideoCodec::Vp8};
    controller.send(PayloadType::ControlVideoOptions, wish.encode());
    ASSERT_TRUE(controller.receive(PayloadType::DisplaySizeChanged));
    EXPECT_TRUE(controller.sees(100));
}

TEST_F(ControllerWorkerTest, ControllerCanChangeTheDisplayModeForItsSession) {
    connect();
    const auto modes_after_request = [&](std::uint16_t number) {
        while (const auto frame = controller.receive(PayloadType::ControlSupportedResolutions)) {
            auto modes = protocol::SupportedResolutionsBody::decode(frame->payload).value();
            if (modes.pixels->display_request_seq == number) return modes;
        }
        return protocol::SupportedResolutionsBody();
    };
    const auto first = modes_after_request(0);
    EXPECT_EQ(first.modes.size(), 3U);
    EXPECT_EQ(first.current_width, 320);

    const auto send_request = [&](std::uint16_t width, std::uint16_t height, std::uint16_t number) {
        auto wish = protocol::SetDisplayResolutionBody::make(0, width, height, 0, false).value();
        wish.display_request_seq = number;
        controller.send(PayloadType::ControlSetDisplayResolution, wish.encode());
    };
    send_request(640, 384, 5);
    const auto changed = modes_after_request(5);
    EXPECT_EQ(changed.current_width, 640);
    EXPECT_EQ(changed.original_width, 320);
    const auto resized = controller.receive(PayloadType::DisplaySizeChanged);
    ASSERT_TRUE(resized);
    const auto size = protocol::DisplaySizeChangedBody::decode(resized->payload).value();
    EXPECT_EQ(size.width, 640U);
    EXPECT_EQ(size.reason, protocol::DisplaySizeReason::OsResolutionChange);
    EXPECT_TRUE(controller.sees(100));

    send_request(800, 600, 6);  // too soon, and no such mode
    close(controller);
    EXPECT_EQ(end_reason(), "controller sent ControlClose code=0");
    EXPECT_EQ(daemon.desktop->size(), (codec::Size{320, 192})) << "as before the session";
}

TEST_F(ControllerWorkerTest, VideoFollowsDisplayModeChangesOfALocalUser) {
    connect();
    ASSERT_TRUE(controller.sees(100));
    daemon.desktop->resize({192, 320});
    const auto refreshed = controller.receive(PayloadType::DisplayCapabilityAck);
    ASSERT_TRUE(refreshed);
    EXPECT_EQ(protocol::AckBody::decode(refreshed->payload)->rect, (protocol::DisplayRect{0, 0, 192, 320}));
    const auto resized = controller.receive(PayloadType::DisplaySizeChanged);
    ASSERT_TRUE(resized);
    EXPECT_EQ(protocol::DisplaySizeChangedBody::decode(resized->payload)->height, 320U);
    EXPECT_TRUE(controller.sees(100));
}

TEST_F(ControllerWorkerTest, HostAnnouncesTheSessionToItsUser) {
    std::weak_ptr<AudioActivity> notice;
    AdmissionIdentity told;
    daemon.start.announce = [&](const AdmissionIdentity& identity) {
        auto shown = std::make_shared<AudioActivity>();
        notice = shown;
        told = identity;
        return shown;
    };
    auto awake = std::make_shared<int>();
    daemon.start.keep_awake = [&] { return awake; };
    connect();
    ASSERT_TRUE(controller.sees(100));
    EXPECT_EQ(awake.use_count(), 2) << "displays are kept awake";
    const auto shown = notice.lock();
    ASSERT_TRUE(shown);
    EXPECT_EQ(told, AdmissionIdentity::controller(controller.signer.public_key()));
    close(controller);
    end_reason();
    EXPECT_EQ(shown.use_count(), 1);
    EXPECT_EQ(awake.use_count(), 1);
}

TEST_F(ControllerWorkerTest, FirstVideoFrameHasASizeThatBothSidesSupport) {
    struct Case {
        codec::Size requested;
        const char* native;
        codec::Size applied;
        protocol::AckResult result;
    };
    using enum protocol::AckResult;
    testing::ScopedEnvironment environment;
    for (const Case& c :
         {Case{{160, 96}, "1", {320, 192}, AcceptedClamped}, Case{{160, 96}, "0", {160, 96}, AcceptedExact},
          Case{{160, 96}, " 0", {320, 192}, AcceptedClamped},
          Case{{7681, 96}, "0", {320, 192}, RejectedInvalid}}) {
        environment.set("QUILLOMAR_CAPTURE_NATIVE", c.native);
        LoopbackDaemon host;
        LoopbackController viewer(host);
        host.trust = daemon.trust;
        host.run();
        ASSERT_TRUE(viewer.connect());
        send_hint(viewer, c.requested);
        const auto answer = viewer.receive(PayloadType::DisplayCapabilityAck);
        ASSERT_TRUE(answer);
        const auto ack = protocol::AckBody::decode(answer->payload).value();
        EXPECT_EQ(ack.hint_id, 7U);
        EXPECT_EQ((codec::Size{ack.width, ack.height}), c.applied);
        EXPECT_EQ(ack.result_code, c.result);
        EXPECT_TRUE(viewer.sees(100));
    }
}

TEST_F(ControllerWorkerTest, VideoStartsWithTheRequestedOptions) {
    daemon.desktop->resize({640, 384});
    connect();
    const protocol::HostInfoRequestBody abilities{protocol::HostInfoRequestBody::kOptionsAfterHint};
    controller.send(PayloadType::ControlHostInfoRequest, abilities.encode());
    send_hint(controller, {1920, 1080});
    std::this_thread::sleep_for(50ms);  // the next message may take longer
    const protocol::VideoOptionsBody wish{.codec = VideoCodec::H264, .max_long_edge = 360};
    controller.send(PayloadType::ControlVideoOptions, wish.encode());
    const auto answer = controller.receive(PayloadType::DisplayCapabilityAck);
    ASSERT_TRUE(answer);
    EXPECT_EQ(protocol::AckBody::decode(answer->payload)->width, 360U);

    int keyframes = 0;
    for (std::uint8_t grey = 150; grey < 160; ++grey) {
        const auto video = controller.receive_video();
        ASSERT_TRUE(video);
        EXPECT_EQ(video->codec, VideoCodec::H264);
        keyframes += video->keyframe;
        daemon.desktop->show(grey);
    }
    EXPECT_EQ(keyframes, 1) << "another keyframe would delay the start on a slow network";
}

TEST_F(ControllerWorkerTest, VideoStartsWithH264IfTheVideoOptionsGetLost) {
    connect();
    const protocol::HostInfoRequestBody abilities{protocol::HostInfoRequestBody::kOptionsAfterHint};
    controller.send(PayloadType::ControlHostInfoRequest, abilities.encode());
    send_hint(controller, {320, 192});
    const auto first = controller.receive_video();
    ASSERT_TRUE(first);
    EXPECT_EQ(first->codec, VideoCodec::H264);
    controller.send(PayloadType::ControlVideoOptions,
                    protocol::VideoOptionsBody{.codec = VideoCodec::H264}.encode());
    daemon.desktop->show(150);
    const auto next = controller.receive_video();
    ASSERT_TRUE(next);
    EXPECT_FALSE(next->keyframe) << "the stream continues";
}

TEST_F(ControllerWorkerTest, VideoStartsWithH264IfAllMessagesGetLost) {
    connect();
    const auto first = controller.receive_video();
    ASSERT_TRUE(first);
    EXPECT_EQ(first->codec, VideoCodec::H264);
}

TEST_F(ControllerWorkerTest, ControllersThatSendNoVideoOptionsGetVp9) {
    connect();
    controller.send(PayloadType::ControlHostInfoRequest, protocol::HostInfoRequestBody{}.encode());
    send_hint(controller, {320, 192});
    const auto first = controller.receive_video();
    ASSERT_TRUE(first);
    EXPECT_EQ(first->codec, VideoCodec::Vp9);
}

TEST_F(ControllerWorkerTest, VideoOptionsCountEvenIfTheAbilitiesGetLost) {
    connect();
    send_hint(controller, {320, 192});
    controller.send(PayloadType::ControlVideoOptions,
                    protocol::VideoOptionsBody{.codec = VideoCodec::H264}.encode());
    const auto first = controller.receive_video();
    ASSERT_TRUE(first);
    EXPECT_EQ(first->codec, VideoCodec::H264);
}

TEST_F(ControllerWorkerTest, ShowsADesktopThatReturnsWithinSeconds) {
    daemon.desktop->set_gone(true);
    connect();
    std::this_thread::sleep_for(1s);
    daemon.desktop->set_gone(false);
    EXPECT_TRUE(controller.sees(100));
}

TEST_F(ControllerWorkerTest, FirstVideoFrameShowsDisplayChangesDuringTheHandshake) {
    daemon.start.trust = [&, asked = 0]() mutable {
        if (++asked == 2) daemon.desktop->resize({192, 320});
        return daemon.trust;
    };
    connect();
    send_hint(controller, {1920, 1080});
    const auto answer = controller.receive(PayloadType::DisplayCapabilityAck);
    ASSERT_TRUE(answer);
    EXPECT_EQ(protocol::AckBody::decode(answer->payload)->rect, (protocol::DisplayRect{0, 0, 192, 320}));
    EXPECT_TRUE(controller.sees(100));
}

TEST_F(ControllerWorkerTest, VideoSizeFollowsTheControllersWindow) {
    testing::ScopedEnvironment environment;
    environment.set("QUILLOMAR_CAPTURE_NATIVE", "0");
    connect();
    ASSERT_TRUE(controller.sees(100));
    send_hint(controller, {160, 96});
    const auto change = controller.receive(PayloadType::DisplaySizeChanged);
    ASSERT_TRUE(change);
    const auto size = protocol::DisplaySizeChangedBody::decode(change->payload).value();
    EXPECT_EQ((codec::Size{size.width, size.height}), (codec::Size{160, 96}));
    daemon.desktop->show(200);
    EXPECT_TRUE(controller.sees(200));
}

TEST_F(ControllerWorkerTest, ControllerWithoutTrustedKeyNeedsThePassword) {
    struct Case {
        HostAuthMode mode;
        std::string_view password;
        std::string_view end;
    };
    const std::string phc = hash_password_argon2id(bytes_of("open sesame")).value();
    for (const Case& c :
         {Case{HostAuthMode::AccountTrust, "open sesame", "error: ClientAuth signature not trusted"},
          Case{HostAuthMode::PermanentPassword, "open barley", "error: authorization password denied"},
          Case{HostAuthMode::PermanentPassword, "open sesame", "controller sent ControlClose code=0"}}) {
        LoopbackDaemon host;
        LoopbackController unknown_peer(host, 3);
        host.trust = daemon.trust;
        host.trust.auth = {c.mode, phc};
        host.run();
        const Duration timeout = c.mode == HostAuthMode::AccountTrust ? kRefused : testing::kTimeout;
        const protocol::AuthPasswordSubmit password{0, {c.password.begin(), c.password.end()}};
        const bool admitted = unknown_peer.connect(password, timeout).has_value();
        EXPECT_EQ(admitted, !c.end.starts_with("error"));
        if (admitted) {
            EXPECT_TRUE(unknown_peer.sees(100));
            close(unknown_peer);
        }
        EXPECT_EQ(end_reason(host), c.end);
    }
}

/// Drops the first copy of each of the host's answers. Repeats the controller's message until an answer
/// arrives.
class LossyTransport : public transport::UdpFrameTransport {
 public:
    using UdpFrameTransport::UdpFrameTransport;

    Outcome<ConnectError> send_frame(const protocol::Frame& frame) override {
        last_ = frame;
        return UdpFrameTransport::send_frame(frame);
    }
    std::expected<transport::DrainedFrame, ConnectError> recv_frame_for_handshake_drain(
        Instant deadline) override {
        const Instant repeat = base::monotonic_now() + 60ms;
        auto received = UdpFrameTransport::recv_frame_for_handshake_drain(std::min(deadline, repeat));
        if (!received && repeat < deadline) {
            (void)UdpFrameTransport::send_frame(last_);
            return transport::Stray{};
        }
        const auto* frame = received ? std::get_if<protocol::Frame>(&*received) : nullptr;
        static const std::set kAnswers = {PayloadType::HsChunk, PayloadType::HsHostAuth,
                                          PayloadType::HsFinished, PayloadType::AuthPassword};
        const bool answer = frame && kAnswers.contains(frame->payload_type);
        if (!answer || !lost_.insert(frame->payload_type).second) return received;
        return transport::Stray{};
    }

 private:
    protocol::Frame last_;
    std::set<PayloadType> lost_;
};

TEST_F(ControllerWorkerTest, LostHandshakeRepliesAreSentAgain) {
    const protocol::AuthPasswordSubmit password{0, {'x'}};
    daemon.trust.auth = {HostAuthMode::PermanentPassword, hash_password_argon2id(password.password).value()};
    for (std::uint8_t key : {2, 3}) {  // one is trusted, the other needs the password
        LoopbackDaemon host;
        host.trust = daemon.trust;
        LoopbackController visitor(host, key);
        LossyTransport transport(visitor.socket, host.address());
        host.run();
        const auto connected = visitor.connect_over(transport, password);
        ASSERT_TRUE(connected) << base::debug(connected.error());
        EXPECT_TRUE(visitor.sees(100));
    }
}

/// Simulates an attacker that uses the controller's address, and sends forged ClientAuths before the real
/// one.
class ForgingTransport : public transport::UdpFrameTransport {
 public:
    using UdpFrameTransport::UdpFrameTransport;
    Outcome<ConnectError> send_frame(const protocol::Frame& frame) override {
        for (int copy = 0; copy < forgeries && frame.payload_type == PayloadType::HsClientAuth; ++copy) {
            protocol::Frame forged = frame;
            forged.payload.back() ^= 1;
            (void)UdpFrameTransport::send_frame(forged);
        }
        return UdpFrameTransport::send_frame(frame);
    }

    int forgeries = 3;
};

TEST_F(ControllerWorkerTest, ForgedClientAuthDoesntBlockATrustedController) {
    daemon.trust.auth = {HostAuthMode::PermanentPassword, "x"};
    ForgingTransport transport(controller.socket, daemon.address());
    daemon.run();
    const auto connected = controller.connect_over(transport);
    ASSERT_TRUE(connected) << base::debug(connected.error());
    EXPECT_TRUE(controller.sees(100));
}

TEST_F(ControllerWorkerTest, UntrustedControllerIsRefusedAfterRepeatedClientAuths) {
    for (const int copies : {2, 3}) {
        LoopbackDaemon host;
        LoopbackController unknown_peer(host, 3);
        ForgingTransport transport(unknown_peer.socket, host.address());
        transport.forgeries = copies - 1;
        host.run();
        const auto connected = unknown_peer.connect_over(transport, {}, kRefused);
        ASSERT_FALSE(connected);
        const bool told =
            std::holds_alternative<transport::connect_error::HostAuthorizationDenied>(connected.error());
        EXPECT_EQ(told, copies == 3) << base::debug(connected.error());
        EXPECT_EQ(end_reason(host), "error: ClientAuth signature not trusted");
    }
}

TEST_F(ControllerWorkerTest, NoEncoderIsCreatedForAnUntrustedController) {
    std::atomic<int> built = 0;
    daemon.start.encoders = std::make_shared<SpareEncoder>([&](const RebuildTarget& target) {
        ++built;
        return build_video_encoder(target);
    });
    LoopbackDaemon host;
    host.start.encoders = daemon.start.encoders;
    LoopbackController unknown_peer(host, 3);
    host.run();
    EXPECT_FALSE(unknown_peer.connect({}, kRefused));
    EXPECT_EQ(end_reason(host), "error: ClientAuth signature not trusted");
    EXPECT_EQ(built, 0);
    connect();
    EXPECT_TRUE(controller.sees(100));
    EXPECT_GT(built, 0);
    daemon.stop();
    end_reason();
}

/// Plays a sound without end.
class HummingDesktop : public testing::GreyDesktop {
    class Hum : public AudioStream {
        std::expected<AudioChunk, CaptureError> next_chunk() override {
            std::this_thread::sleep_for(10ms);
            return AudioChunk{std::vector<float>(480, 0.5F), 0, 48'000, 1};
        }
    };
    std::expected<std::unique_ptr<AudioStream>, CaptureError> start_audio(const AudioDeviceId&,
                                                                          const AudioConfig&) override {
        return std::make_unique<Hum>();
    }
};

/// Takes as long as on a slow computer.
class SlowEncoder : public codec::VideoEncoder {
 public:
    SlowEncoder(std::unique_ptr<codec::VideoEncoder> encoder, Duration time)
        : encoder_(std::move(encoder)), time_(time) {}
    static std::shared_ptr<SpareEncoder> create(Duration time) {
        return std::make_shared<SpareEncoder>([time](const RebuildTarget& target) -> SpareEncoder::Built {
            TRY(auto encoder, build_video_encoder(target));
            return std::make_unique<SlowEncoder>(std::move(encoder), time);
        });
    }

    Outcome<codec::CodecError> encode(const platform::CapturedFrame& frame) override {
        std::this_thread::sleep_for(time_);
        return encoder_->encode(frame);
    }
    std::expected<std::optional<codec::EncodedFrame>, codec::CodecError> collect() override {
        return encoder_->collect();
    }
    void request_keyframe() override { encoder_->request_keyframe(); }
    bool keyframe_requested() const override { return encoder_->keyframe_requested(); }
    void request_frame() override { encoder_->request_frame(); }
    Outcome<codec::CodecError> set_rate_control(const codec::EncoderSettings& settings) override {
        return encoder_->set_rate_control(settings);
    }
    std::string describe() const override { return encoder_->describe(); }

 private:
    std::unique_ptr<codec::VideoEncoder> encoder_;
    Duration time_;
};

/// Otherwise, controllers would connect repeatedly, and never show the first video frame.
TEST_F(ControllerWorkerTest, HostIsNeverSilentWhileItEncodes) {
    daemon.start.encoders = SlowEncoder::create(3s);
    daemon.start.inactivity_limit = 2s;
    connect();
    bool video = false;
    for (const Instant end = base::monotonic_now() + 7s; base::monotonic_now() < end;) {
        controller.send(PayloadType::ControlPing, {});
        const auto frame = controller.receive(base::monotonic_now() + 2500ms);
        ASSERT_TRUE(frame);
        ASSERT_NE(frame->payload_type, PayloadType::ControlClose);
        video |= frame->payload_type == PayloadType::VideoChunk;
    }
    EXPECT_TRUE(video) << "the second frame is being encoded";
}

/// Otherwise controllers would assume that their frames no longer arrive.
TEST_F(ControllerWorkerTest, HostReportsThatItIsBusyEvenIfItSendsAudio) {
    testing::ScopedEnvironment environment;
    environment.set("QUILLOMAR_AUDIO_STREAM", "1");
    daemon.desktop = std::make_shared<HummingDesktop>();
    daemon.start.encoders = SlowEncoder::create(3s);
    connect();
    ASSERT_TRUE(controller.receive(PayloadType::AudioOpus));
    const Instant end = base::monotonic_now() + 2500ms;
    bool reported = false;
    while (const auto frame = controller.receive(end)) {
        reported |=
            frame->payload_type == PayloadType::ControlPing && frame->channel == protocol::Channel::File;
    }
    EXPECT_TRUE(reported);
}

/// Otherwise files would be held back on slow computers.
TEST_F(ControllerWorkerTest, EncodingTimeDoesntCountAsNetworkDelay) {
    daemon.start.encoders = SlowEncoder::create(300ms);
    ::testing::internal::CaptureStderr();
    connect();
    for (std::uint8_t grey = 100; grey < 110; ++grey) {
        daemon.desktop->show(grey);
        EXPECT_TRUE(controller.receive_video());
    }
    daemon.stop();
    end_reason();
    const std::string log = ::testing::internal::GetCapturedStderr();
    int measurements = 0;
    for (std::size_t at = 0; (at = log.find(" net_delay=", at)) != std::string::npos; ++measurements) {
        at += std::string_view(" net_delay=").size();
        EXPECT_LT(std::stoi(log.substr(at)), 80) << "milliseconds";
    }
    EXPECT_GT(measurements, 0);
}

/// Drops the host's answers, except for cookies.
class CookieOnlyTransport : public transport::UdpFrameTransport {
 public:
    using UdpFrameTransport::UdpFrameTransport;
    std::expected<transport::DrainedFrame, transport::ConnectError> recv_frame_for_handshake_drain(
        Instant deadline) override {
        auto received = UdpFrameTransport::recv_frame_for_handshake_drain(deadline);
        const auto* frame = received ? std::get_if<protocol::Frame>(&*received) : nullptr;
        if (frame && frame->payload_type == PayloadType::HsChunk) return transport::Stray{};
        return received;
    }
};

TEST_F(ControllerWorkerTest, ControllerCanRestartTheHandshakeFromTheSamePort) {
    CookieOnlyTransport transport(controller.socket, daemon.address());
    daemon.run();
    ASSERT_FALSE(controller.connect_over(transport, {}, 50ms));
    const Instant start = base::monotonic_now();
    const auto connected = controller.connect();
    ASSERT_TRUE(connected) << base::debug(connected.error());
    EXPECT_LT(base::monotonic_now() - start, daemon.start.client_auth_wait)
        << "the host waited for the rest of the first attempt";
    EXPECT_TRUE(controller.sees(100));
}

/// Records whether an unencrypted message reports that the host is busy. Ends with that message, or after a
/// second.
class RefusalObserver : public transport::UdpFrameTransport {
 public:
    using UdpFrameTransport::UdpFrameTransport;
    std::expected<transport::DrainedFrame, ConnectError> recv_frame_for_handshake_drain(
        Instant deadline) override {
        auto received = UdpFrameTransport::recv_frame_for_handshake_drain(std::min(deadline, end_));
        const auto* frame = received ? std::get_if<protocol::Frame>(&*received) : nullptr;
        receives_busy |= frame && frame->payload_type == PayloadType::ControlClose &&
                         (frame->flags & protocol::Frame::kFlagEncrypted) == 0;
        if (receives_busy || base::monotonic_now() >= end_)
            return fail(transport::connect_error::Protocol{"over"});
        return received;
    }
    bool receives_busy = false;

 private:
    const Instant end_ = base::monotonic_now() + kRefused;
};

TEST_F(ControllerWorkerTest, SecondControllerOnTheSameRelayIsToldThatTheHostIsBusy) {
    for (const bool is_relay : {false, true}) {
        LoopbackDaemon host;
        host.trust = daemon.trust;
        LoopbackController first(host), second(host, 3);
        second.socket = first.socket;
        if (is_relay) host.start.relays = {first.socket->local_address().value()};
        host.run();
        ASSERT_TRUE(first.connect());
        ASSERT_TRUE(first.sees(100));
        RefusalObserver transport(second.socket, host.address());
        EXPECT_FALSE(second.connect_over(transport, {}, kRefused));
        EXPECT_EQ(transport.receives_busy, is_relay);
    }
}

TEST_F(ControllerWorkerTest, UntrustedControllerOnTheSameRelayDoesntBlockReconnects) {
    LoopbackController unknown_peer(daemon, 3), again(daemon);
    unknown_peer.socket = again.socket = controller.socket;
    const base::SocketAddress relay = controller.socket->local_address().value();
    daemon.start.relays = {relay};
    connect();
    ASSERT_TRUE(controller.sees(100));
    EXPECT_FALSE(unknown_peer.connect({}, 50ms));
    for (int i = 0; i < 8; ++i)
        daemon.start.replacements->failed(daemon.start.connection_id, relay.ip, base::monotonic_now());
    EXPECT_TRUE(again.connect({}, 5s));
}

TEST_F(ControllerWorkerTest, SilentControllerIsReplacedByAnotherOnTheSameRelay) {
    LoopbackController other(daemon, 3);
    other.socket = controller.socket;
    trust(other);
    connect();
    ASSERT_TRUE(controller.sees(100));
    const auto blocking_admission = [&] {
        return daemon.start.admission->blocking_admission(base::monotonic_now());
    };
    ASSERT_TRUE(testing::eventually("the controller is silent",
                                    [&] { return blocking_admission()->is_silent(base::monotonic_now()); }));
    EXPECT_FALSE(other.connect({}, kRefused)) << "this daemon serves one session";
    const auto is_free = [&] { return !blocking_admission(); };
    EXPECT_TRUE(testing::eventually("the host is free", is_free, 10s));
}

TEST_F(ControllerWorkerTest, HostThatIsNotEnrolledAdmitsNoController) {
    daemon.trust.auth = {HostAuthMode::PermanentPassword, "x"};
    daemon.trust.enrollment_refusal = "enrollment_binding_missing";
    daemon.run();
    EXPECT_FALSE(controller.connect({}, kRefused));
    EXPECT_EQ(end_reason(),
              "error: ClientAuth signature not trusted: this host identity is not enrolled in the account "
              "(enrollment_binding_missing); no controller is admitted, password / one-time code included");
}

TEST_F(ControllerWorkerTest, ControllerHoldsTheHostUntilItReconnects) {
    LoopbackDaemon elsewhere;  // another address of the same host
    elsewhere.start.admission = daemon.start.admission;
    LoopbackController other(elsewhere, 3);
    trust(other);
    connect();
    ASSERT_TRUE(controller.sees(100));
    elsewhere.trust = daemon.trust;
    elsewhere.run();
    EXPECT_FALSE(other.connect({}, kRefused));
    EXPECT_EQ(end_reason(elsewhere),
              "error: host busy: admission refused (Busy); another controller holds this host");

    LoopbackDaemon again;
    again.start.admission = daemon.start.admission;
    again.trust = daemon.trust;
    LoopbackController same(again);
    again.run();
    ASSERT_TRUE(same.connect());
    EXPECT_EQ(end_reason(),
              "admission no longer current (superseded by the same controller, or ended locally)");
    EXPECT_TRUE(controller.receive(PayloadType::ControlClose))
        << "the replaced controller is notified immediately";
    EXPECT_TRUE(same.sees(100));
}

TEST_F(ControllerWorkerTest, SessionMovesOnlyWithItsOwnController) {
    LoopbackController other(daemon, 3);
    trust(other);
    connect();
    ASSERT_TRUE(controller.sees(100));
    const base::SocketAddress first = controller.socket->local_address().value();

    EXPECT_FALSE(other.connect({}, kRefused));
    daemon.desktop->show(150);
    EXPECT_TRUE(controller.sees(150)) << "the session continues";

    LoopbackController moved(daemon);
    ASSERT_TRUE(moved.connect());
    EXPECT_TRUE(controller.receive(PayloadType::ControlClose)) << "the replaced controller is notified";
    EXPECT_TRUE(moved.receive(PayloadType::ControlSupportedResolutions));
    EXPECT_TRUE(moved.sees(150)) << "the new decoder gets a keyframe";
    close(controller);  // with keys that are no longer valid
    daemon.desktop->show(50);
    EXPECT_TRUE(moved.sees(50));

    ASSERT_TRUE(daemon.start.events->try_recv());
    const auto event = daemon.start.events->try_recv();
    ASSERT_TRUE(event);
    const auto& confirmed = std::get<worker_event::PathConfirmed>(*event);
    EXPECT_EQ(confirmed.worker, first);
    EXPECT_EQ(confirmed.new_source, moved.socket->local_address());
    close(moved);
    EXPECT_EQ(end_reason(), "controller sent ControlClose code=0");
}

/// A clipboard to which another text is copied all the time.
class BusyClipboard : public testing::FakeClipboard {
    std::int64_t change_count() override {
        const std::int64_t changes = FakeClipboard::change_count();
        copy("text " + std::to_string(changes));
        return changes;
    }
};

TEST_F(ControllerWorkerTest, EverythingContinuesAfterAReconnect) {
    testing::ScopedEnvironment environment;
    environment.set("QUILLOMAR_AUDIO_STREAM", "1");
    daemon.desktop = std::make_shared<HummingDesktop>();
    daemon.start.open_clipboard = [] { return std::make_shared<BusyClipboard>(); };
    const auto use_everything = [](LoopbackController& from) {
        EXPECT_TRUE(from.sees(100));
        EXPECT_TRUE(from.receive(PayloadType::AudioOpus));

        const protocol::FileMessage open{PayloadType::FileOpen, {}, protocol::FileOpen().encode_body()};
        from.send(open.payload_type, open.encode().value(), protocol::Channel::File);
        EXPECT_TRUE(from.receive(PayloadType::FileOpenAck));

        const protocol::InputEventPacket key{.event_id = 1, .body = protocol::KeyboardPayload{}};
        from.send(PayloadType::InputEvent, key.encode().value(), protocol::Channel::Input);
        EXPECT_TRUE(from.receive(PayloadType::InputAck));

        EXPECT_FALSE(from.receive(PayloadType::ClipboardText, 500ms)) << "its capabilities are unknown";
        from.send(PayloadType::ControlHostInfoRequest, protocol::HostInfoRequestBody{}.encode());
        EXPECT_TRUE(from.receive(PayloadType::ClipboardText));
    };
    connect();
    use_everything(controller);

    LoopbackController moved(daemon);
    ASSERT_TRUE(moved.connect());
    use_everything(moved);  // with the new keys
}

TEST_F(ControllerWorkerTest, UnauthenticatedFramesHaveNoEffect) {
    connect();
    ASSERT_TRUE(controller.sees(100));
    for (std::uint16_t type = 1; type < 0x5010; ++type) {
        const auto known = protocol::payload_type_from_u16(type);
        if (!known) continue;
        for (const auto channel :
             {protocol::Channel::Control, protocol::Channel::Input, protocol::Channel::File}) {
            protocol::Frame forged;
            forged.connection_id = daemon.start.connection_id;
            forged.seq = 1000;
            forged.payload_type = *known;
            forged.channel = channel;
            forged.stream_id = 1;
            forged.flags = protocol::Frame::kFlagEncrypted;
            forged.payload = Bytes(200, 0x5A);
            controller.send_raw(forged);
        }
    }
    daemon.desktop->show(200);
    EXPECT_TRUE(controller.sees(200));
    close(controller);
    EXPECT_EQ(end_reason(), "controller sent ControlClose code=0");
}

TEST_F(ControllerWorkerTest, OnlyEncryptedMessagesAreObeyed) {
    const protocol::InputEventPacket key{.event_id = 1, .body = protocol::KeyboardPayload{.hid_usage = 4}};
    const auto mode = protocol::SetDisplayResolutionBody::make(0, 640, 384, 0, false).value();
    connect();
    ASSERT_TRUE(controller.sees(100));
    const std::pair<PayloadType, Bytes> messages[] = {
        {PayloadType::InputEvent, key.encode().value()},
        {PayloadType::ControlSetDisplayResolution, mode.encode()},
        {PayloadType::ControlVideoOptions, protocol::VideoOptionsBody{.codec = VideoCodec::Vp8}.encode()},
        {PayloadType::ControlPing, Bytes(8)},
        {PayloadType::ControlHostInfoRequest, protocol::HostInfoRequestBody{}.encode()},
        {PayloadType::ControlClose, protocol::ControlCloseBody{0, std::nullopt}.encode()}};
    for (const auto& [type, payload] : messages) {
        for (const std::uint16_t flags : {std::uint16_t{0}, protocol::Frame::kFlagEncrypted}) {
            protocol::Frame forged;
            forged.connection_id = daemon.start.connection_id;
            forged.seq = 1000;
            forged.payload_type = type;
            forged.payload = payload;
            forged.flags = flags;
            if (type == PayloadType::InputEvent) forged.channel = protocol::Channel::Input;
            if (type == PayloadType::InputEvent) forged.stream_id = protocol::Frame::kInputStream;
            controller.send_raw(forged);
        }
    }
    while (const auto frame = controller.receive(base::monotonic_now() + 500ms)) {
        EXPECT_NE(frame->payload_type, PayloadType::ControlPing);
        EXPECT_NE(frame->payload_type, PayloadType::ControlHostInfo);
    }
    EXPECT_TRUE(daemon.desktop->state().keys.empty());
    EXPECT_EQ(daemon.desktop->size(), (codec::Size{320, 192}));

    for (const auto& [type, payload] : messages) {
        controller.send(
            type, payload,
            type == PayloadType::InputEvent ? protocol::Channel::Input : protocol::Channel::Control);
    }
    EXPECT_EQ(end_reason(), "controller sent ControlClose code=0");
    EXPECT_EQ(daemon.desktop->state().keys.size(), 1U) << "the messages themselves are valid";
}

TEST_F(ControllerWorkerTest, AnswersPingsFiveTimesAndResendsLostChunks) {
    connect();
    const auto video = controller.receive_video();
    ASSERT_TRUE(video);
    controller.send(PayloadType::ControlPing, Bytes{1, 2, 3});
    for (int copy = 0; copy < 5; ++copy) {
        const auto pong = controller.receive(PayloadType::ControlPing);
        ASSERT_TRUE(pong);
        EXPECT_EQ(pong->payload, (Bytes{1, 2, 3}));
    }
    const protocol::VideoRepairNack nack{{{.frame_id = video->frame_id, .length = 1}}};
    controller.send(PayloadType::VideoRepair, nack.encode().value(), protocol::Channel::Video);
    while (auto frame = controller.receive(PayloadType::VideoChunk)) {
        const auto chunk = protocol::VideoChunkPacket::decode(frame->payload, frame->flags).value();
        if (chunk.header.frame_id == video->frame_id) return;
    }
    FAIL() << "the lost chunk was not resent";
}

TEST_F(ControllerWorkerTest, MissingCapturePermissionIsReportedToTheController) {
    daemon.start.create_backend = [this] {
        return std::make_shared<MockBackend>(MockBackend::State{
            .displays = daemon.desktop->list_displays().value(), .audio_inputs = {}, .granted = {}});
    };
    connect();
    const auto farewell = controller.receive(PayloadType::ControlClose);
    ASSERT_TRUE(farewell);
    EXPECT_EQ(farewell->payload, (Bytes{0, 7, 0, 3}));
    Bytes datagram(2000);
    for (int copy = 0; copy < 2; ++copy) {
        EXPECT_TRUE(controller.socket->receive_from(datagram, base::monotonic_now() + testing::kTimeout))
            << "resent, because the controller can't request it again";
    }
    EXPECT_TRUE(end_reason().starts_with("error: capture start_capture: PermissionDenied"));
}

TEST_F(ControllerWorkerTest, FailedSessionStartIsReportedToTheController) {
    testing::ScopedEnvironment environment;
    environment.set("QUILLOMAR_FILE_CONTROLLERS", base::to_hex(controller.signer.public_key()));
    environment.set("QUILLOMAR_FILE_ROOT", "docs=");
    connect();
    EXPECT_TRUE(controller.receive(PayloadType::ControlClose));
    EXPECT_TRUE(end_reason().starts_with("error: file dispatcher init: open file root: "));
}

TEST_F(ControllerWorkerTest, SessionWorksWithoutTheSharedFolder) {
    testing::ScopedEnvironment environment;
    environment.set("QUILLOMAR_FILE_CONTROLLERS", base::to_hex(controller.signer.public_key()));
    environment.set("QUILLOMAR_FILE_ROOT", "docs=/disk/that/is/not/mounted");
    connect();
    EXPECT_TRUE(controller.sees(100));
}

TEST_F(ControllerWorkerTest, SessionSurvivesABriefLossOfTheDesktop) {
    constexpr auto kDesktopLost = static_cast<std::int32_t>(0x887A0026);
    const platform::capture_error::OsError lost{kDesktopLost, "desktop switched"};
    connect();
    ASSERT_TRUE(controller.sees(100));
    for (std::uint8_t grey : {150, 200}) {
        daemon.desktop->fail_captures(lost);
        std::this_thread::sleep_for(300ms);
        daemon.desktop->show(grey);
        EXPECT_TRUE(controller.sees(grey));
    }
    daemon.desktop->fail_captures(lost);
    const auto farewell = controller.receive(PayloadType::ControlClose);
    ASSERT_TRUE(farewell);
    EXPECT_EQ(protocol::ControlCloseBody::decode(farewell->payload).code,
              protocol::ControlCloseBody::kHostScreenUnavailable);
    EXPECT_TRUE(end_reason().ends_with("; 2 consecutive capture restarts did not hold"));
}

TEST_F(ControllerWorkerTest, ControllerIsRefusedAfterTheUserHasStoppedTheCapture) {
    connect();
    ASSERT_TRUE(controller.sees(100));
    daemon.desktop->fail_captures(platform::capture_error::StoppedByUser{});
    EXPECT_EQ(end_reason(), "the user of this computer has ended the session");
    const auto again = HostAdmission::begin(daemon.start.admission, base::monotonic_now(),
                                            AdmissionIdentity::controller(controller.signer.public_key()));
    ASSERT_FALSE(again);
    EXPECT_EQ(again.error(), AdmissionRefusal::LocallyEnded);
}

TEST_F(ControllerWorkerTest, SessionWithASilentControllerEnds) {
    daemon.start.inactivity_limit = 300ms;
    connect();
    EXPECT_EQ(end_reason(), "controller inactive (no authenticated frame) for 300ms");
    EXPECT_EQ(daemon.desktop->input_released, 1);
}

TEST_F(ControllerWorkerTest, DaemonCanEndASession) {
    connect();
    ASSERT_TRUE(controller.sees(100));
    daemon.stop();
    EXPECT_EQ(end_reason(), "routed session channel closed");
    const auto goodbye = controller.receive(PayloadType::ControlClose);
    ASSERT_TRUE(goodbye);
    EXPECT_EQ(goodbye->payload, Bytes(4));
}

}  // namespace
}  // namespace quillomar::host
