#pragma once

#include <gtest/gtest.h>

#include <atomic>
#include <map>
#include <mutex>
#include <optional>
#include <vector>

#include "base/guarded.h"
#include "base/testing/eventually.h"
#include "base/testing/loopback.h"
#include "base/thread.h"
#include "codec/video_decoder.h"
#include "host/desktop/mock_backend.h"
#include "host/session/controller_worker.h"
#include "protocol/control/test_delay.h"
#include "protocol/video/video_reassembler.h"
#include "transport/controller_handshake.h"
#include "transport/testing/keys.h"

namespace quillomar::testing {

using namespace host;
using protocol::Frame;
using protocol::PayloadType;

/// A small display that shows a single shade of grey, which tests can change. It has three modes.
class GreyDesktop : public MockBackend, public platform::DisplayModes {
 public:
    static constexpr codec::Size kModes[] = {{320, 192}, {640, 384}, {192, 320}};

    GreyDesktop()
        : MockBackend({.displays = {},
                       .audio_inputs = {},
                       .granted = {CaptureResource::Screen, CaptureResource::InputInject}}) {}

    /// Simulates the time between a logout and the next login: there are no displays, and captures can't
    /// start.
    void set_gone(bool gone) { gone_ = gone; }
    /// Changes the display mode, like a local user of the host.
    void resize(codec::Size size) { size_ = size; }
    codec::Size size() const { return size_; }
    std::expected<std::vector<DisplayInfo>, CaptureError> list_displays() override {
        if (gone_) return fail(platform::capture_error::OsError{-1, "no desktop"});
        const codec::Size size = size_;
        return std::vector{DisplayInfo{.id = {"1"},
                                       .name = "Grey",
                                       .width = size.width,
                                       .height = size.height,
                                       .pixel_width = size.width,
                                       .pixel_height = size.height,
                                       .primary = true}};
    }
    std::optional<platform::DisplayMode> current(std::uint32_t) override { return mode(size_); }
    std::vector<platform::DisplayMode> available(std::uint32_t) override {
        return {mode(kModes[0]), mode(kModes[1]), mode(kModes[2])};
    }
    bool set(std::uint32_t, const platform::DisplayMode& mode) override {
        resize({mode.width, mode.height});
        return true;
    }

    void show(std::uint8_t grey) {
        grey_ = grey;
        ++changes_;
    }
    /// Ends the running captures with this error. New captures work again.
    void fail_captures(const CaptureError& error) {
        failure_.set(error);
        ++failures_;
    }

    std::expected<std::unique_ptr<VideoStream>, CaptureError> start_video(
        const DisplayId&, const CaptureConfig& config) override {
        return std::make_unique<Stream>(*this, config);
    }
    void release_input() override { ++input_released; }

    std::atomic<int> input_released = 0;

 private:
    class Stream : public VideoStream {
     public:
        Stream(GreyDesktop& desktop, const CaptureConfig& config)
            : desktop_(desktop), config_(config), failures_(desktop.failures_) {}

        std::expected<CapturedFrame, CaptureError> next_frame() override {
            const Instant deadline = base::monotonic_now() + 66ms;
            while (seen_ == desktop_.changes_) {
                if (failures_ != desktop_.failures_) return fail(desktop_.failure_.get());
                if (base::monotonic_now() > deadline) return fail(OsError{OsError::kTimedOut, "nothing new"});
                std::this_thread::sleep_for(1ms);
            }
            seen_ = desktop_.changes_;
            const std::size_t size = std::size_t{config_.width} * config_.height * 4;
            return CapturedFrame{.pixels = std::make_shared<const Bytes>(size, desktop_.grey_),
                                 .width = config_.width,
                                 .height = config_.height,
                                 .captured_at_us = base::unix_time_us(),
                                 .dirty_rects = {},
                                 .cursor_position = {}};
        }
        Outcome<CaptureError> set_frame_rate(std::uint32_t) override { return {}; }
        Outcome<CaptureError> set_resolution(std::uint32_t, std::uint32_t) override { return {}; }
        CaptureStats stats() const override { return {}; }

     private:
        using OsError = platform::capture_error::OsError;

        GreyDesktop& desktop_;
        CaptureConfig config_;
        const int failures_;
        int seen_ = 0;
    };

    static platform::DisplayMode mode(codec::Size size) {
        return {size.width, size.height, size.width, size.height, 60};
    }

    std::atomic<bool> gone_ = false;
    std::atomic<codec::Size> size_ = kModes[0];
    std::atomic<std::uint8_t> grey_ = 100;
    std::atomic<int> changes_ = 1;
    base::Guarded<CaptureError> failure_;
    std::atomic<int> failures_ = 0;
};

/// A daemon that serves a single session. Passes all received frames to that session, once a ClientHello has
/// proved its source address.
class LoopbackDaemon {
 public:
    LoopbackDaemon() {
        start.connection_id = crypto::derive_connection_id(identity.device_id).value();
        start.admission = std::make_shared<HostAdmission>();
        start.client_auth_wait = 2s;
        start.create_backend = [this] { return desktop; };
        start.display_modes = std::make_shared<DisplayModeSwitch>(desktop, std::nullopt);
        start.identity = [this] { return identity; };
        start.trust = [this] { return trust; };
    }
    ~LoopbackDaemon() { stop(); }

    void run() {
        receiver_ = base::Thread::start("daemon", [this] { receive(); }).value();
    }
    /// Closes the session's inbox, which ends the session.
    void stop() {
        stopped_ = true;
        receiver_.join();
        inbox->close();
    }
    /// Blocks until the session has ended, and returns its outcome.
    SessionOutcome outcome() {
        const auto take = [](auto& worker) { return std::exchange(worker, std::nullopt); };
        auto worker = worker_.wait_until(base::monotonic_now() + kTimeout, take);
        return worker ? worker->join() : fail(SessionFailure("no session began"));
    }
    base::SocketAddress address() const { return socket->local_address().value(); }

    transport::DeviceIdentity identity = identity_of(seed(1));
    HostTrust trust;
    std::shared_ptr<GreyDesktop> desktop = std::make_shared<GreyDesktop>();
    SessionStartContext start;
    std::shared_ptr<base::UdpSocket> socket = std::make_shared<base::UdpSocket>(loopback_socket());
    std::shared_ptr<RouterInbox> inbox = std::make_shared<RouterInbox>(2048);

 private:
    void receive() {
        Bytes datagram(2000);
        bool admitted = false;
        while (!stopped_) {
            auto received = socket->receive_from(datagram, base::monotonic_now() + 10ms);
            if (!received) continue;
            auto frame = Frame::decode(ByteView(datagram).first(received->size));
            if (!frame) continue;
            ReceivedFrame routed{*std::move(frame), received->source};
            admitted = admitted || admits(routed);
            if (admitted) inbox->try_send(std::move(routed));
        }
    }
    bool admits(const ReceivedFrame& hello) {
        const auto verdict = start.gate->check(hello.frame, hello.source, base::monotonic_now());
        HostSocket listener(socket, inbox);
        if (const auto* retry = std::get_if<ClientHelloGate::Retry>(&verdict)) {
            Frame answer = hello.frame;
            answer.payload_type = PayloadType::HsHelloRetryCookie;
            answer.payload = retry->payload;
            EXPECT_TRUE(listener.send_frame(answer, hello.source));
        }
        if (!std::holds_alternative<ClientHelloGate::Admit>(verdict)) return false;
        worker_.set(ControllerWorker::spawn(std::move(listener), start));
        return true;
    }

    base::Guarded<std::optional<ControllerWorker>> worker_;
    std::atomic<bool> stopped_ = false;
    base::Thread receiver_;
};

/// The controller of a session: connects, sends messages, and decodes the video.
class LoopbackController {
 public:
    explicit LoopbackController(const LoopbackDaemon& daemon, std::uint8_t key = 2)
        : signer(seed(key)), daemon_(daemon) {}

    std::expected<void, transport::ConnectError> connect(
        std::optional<protocol::AuthPasswordSubmit> password = {}, Duration timeout = kTimeout) {
        transport::UdpFrameTransport transport(socket, daemon_.address());
        return connect_over(transport, std::move(password), timeout);
    }
    std::expected<void, transport::ConnectError> connect_over(
        transport::FrameTransport& transport, std::optional<protocol::AuthPasswordSubmit> password = {},
        Duration timeout = kTimeout) {
        TRY(auto shaken, transport::run_controller_handshake(transport, signer,
                                                             {.connection_id = daemon_.start.connection_id,
                                                              .host_id = daemon_.identity.device_id,
                                                              .password = std::move(password),
                                                              .candidate_nonce = {},
                                                              .timeout = timeout}));
        sessions.emplace(std::move(shaken));
        return {};
    }

    void send(PayloadType type, Bytes payload, protocol::Channel channel = protocol::Channel::Control) {
        Frame frame;
        frame.payload_type = type;
        frame.payload = std::move(payload);
        frame.channel = channel;
        if (channel == protocol::Channel::Input) frame.stream_id = Frame::kInputStream;
        if (channel == protocol::Channel::File) frame.stream_id = Frame::kFileStream;
        frame.connection_id = daemon_.start.connection_id;
        frame.seq = sessions->to_host.next_send_seq(channel);
        ASSERT_TRUE(sessions->to_host.encrypt_frame(frame));
        send_raw(frame);
    }
    void send_raw(const Frame& frame) {
        ASSERT_TRUE(socket->send_to(frame.encode().value(), daemon_.address()));
    }

    /// Returns the next frame that the host has encrypted for this session. Returns std::nullopt if there is
    /// none in time. Answers the host's bandwidth probes in the meantime.
    std::optional<Frame> receive(Instant deadline) {
        Bytes datagram(2000);
        while (true) {
            auto received = socket->receive_from(datagram, deadline);
            if (!received) return std::nullopt;
            Frame frame = Frame::decode(ByteView(datagram).first(received->size)).value();
            if (!sessions->to_controller.decrypt_frame(frame)) continue;
            if (frame.payload_type != PayloadType::ControlTestDelay) return frame;
            const auto probe = protocol::TestDelayBody::decode(frame.payload).value();
            send(PayloadType::ControlTestDelay, probe.reply_with_loss(0).encode());
        }
    }
    std::optional<Frame> receive(PayloadType type, Duration timeout = kTimeout) {
        const Instant deadline = base::monotonic_now() + timeout;
        while (auto frame = receive(deadline)) {
            if (frame->payload_type == type) return frame;
        }
        return std::nullopt;
    }

    /// Returns the next complete video frame, without decoding it.
    std::optional<protocol::AssembledVideoFrame> receive_video(Duration timeout = kTimeout) {
        while (auto frame = receive(PayloadType::VideoChunk, timeout)) {
            auto chunk = protocol::VideoChunkPacket::decode(frame->payload, frame->flags).value();
            auto whole = reassembler.feed(chunk, base::monotonic_now()).value();
            if (whole) return whole;
        }
        return std::nullopt;
    }
    /// Blocks until the whole picture has this shade of grey, apart from compression artefacts. Returns false
    /// if that takes too long.
    bool sees(int grey, Duration timeout = kTimeout) {
        const Instant deadline = base::monotonic_now() + timeout;
        while (base::monotonic_now() < deadline) {
            const auto video = receive_video(timeout);
            if (!video) return false;
            if (std::exchange(codec_, video->codec) != video->codec)
                decoder_ = codec::create_decoder(video->codec).value();
            const auto picture = decoder_->decode(video->encoded());
            if (!picture || !*picture) continue;
            const Bytes& pixels = *(*picture)->bgra;
            const auto off = [&](std::size_t at) { return std::abs(pixels[at] - grey) > 3; };
            if (!off(0) && !off(pixels.size() / 2 + 1) && !off(pixels.size() - 2)) return true;
        }
        return false;
    }

    transport::DeviceKeySigner signer;
    std::shared_ptr<base::UdpSocket> socket = std::make_shared<base::UdpSocket>(loopback_socket());
    std::optional<transport::ControllerSessions> sessions;
    protocol::Reassembler reassembler{8192, 5s};

 private:
    const LoopbackDaemon& daemon_;
    std::optional<VideoCodec> codec_;
    std::unique_ptr<codec::VideoDecoder> decoder_;
};

}  // namespace quillomar::testing
