#include "crypto/identifiers.h"
#include "fixture.h"
#include "protocol/handshake/handshake_records.h"
#include "transport/frame_transport.h"

namespace quillomar::e2e {
namespace {

using protocol::Frame;
using protocol::PayloadType;

/// Somebody at an address of his own who has no secret of the host.
class Stranger {
 public:
    Stranger(const std::string& host_id, const std::string& host, const std::string& own_address)
        : connection_id_(crypto::derive_connection_id(host_id).value()),
          road_(std::make_shared<base::UdpSocket>(
                    base::UdpSocket::bind(*base::SocketAddress::parse(own_address + ":0")).value()),
                *base::SocketAddress::parse(host)) {}

    /// A ClientHello with a cookie for this address.
    std::optional<Frame> hello() {
        protocol::CandidateNonce nonce;
        crypto::fill_random(nonce);
        if (!road_.send_frame(hello(nonce, {}))) return std::nullopt;
        auto answer = road_.recv_frame_for_handshake_drain(base::monotonic_now() + 200ms);
        const auto* retry = answer ? std::get_if<Frame>(&*answer) : nullptr;
        if (!retry || retry->payload_type != PayloadType::HsHelloRetryCookie) return std::nullopt;
        const auto cookie = protocol::parse_hello_retry_cookie(retry->payload);
        if (!cookie) return std::nullopt;
        return hello(cookie->candidate_nonce, cookie->cookie);
    }
    Frame client_auth() const {
        Bytes message = protocol::client_auth_signed_part({});
        message.resize(protocol::ClientAuthV2::kLen);
        return frame(PayloadType::HsClientAuth, std::move(message));
    }
    void send(const Frame& frame) { (void)road_.send_frame(frame); }

 private:
    Frame frame(PayloadType type, Bytes payload) const {
        Frame frame;
        frame.connection_id = connection_id_;
        frame.session_marker = Frame::kMarkerV2;
        frame.payload_type = type;
        frame.payload = std::move(payload);
        return frame;
    }
    Frame hello(const protocol::CandidateNonce& nonce, ByteView cookie) const {
        return frame(PayloadType::HsClientHello,
                     protocol::build_client_hello_v3(nonce, {9}, cookie, {}).value());
    }

    std::uint64_t connection_id_;
    transport::UdpFrameTransport road_;
};

using Strangers = HostTest;

TEST_F(Strangers, WhoKnocksAllTheTimeKeepsNobodyOut) {
    std::vector<base::Thread> knocking;
    std::atomic<int> knocks = 0;
    for (int i = 0; i < 2; ++i) {
        auto knock = [&](const std::stop_token& stop) {
            Stranger stranger(host_id, address, "127.0.1.9");
            for (; !stop.stop_requested(); ++knocks) {
                if (const auto hello = stranger.hello()) stranger.send(*hello);
            }
        };
        knocking.push_back(base::Thread::start("knocking", std::move(knock)).value());
    }
    while (knocks < 500) std::this_thread::sleep_for(1ms);
    for (int i = 0; i < 3; ++i) {
        RemoteControl controller(host_id, address, key(1));
        EXPECT_EQ(controller.greeting, "ok");
        controller.finish();
    }
}

TEST_F(Strangers, WhoGuessesKeysFillsNoLog) {
    Stranger stranger(host_id, address, "127.0.1.9");
    stranger.send(stranger.hello().value());
    for (int i = 0; i < 200; ++i) {
        stranger.send(stranger.client_auth());
        if (i % 20 == 0) std::this_thread::sleep_for(5ms);
    }
    RemoteControl controller(host_id, address, key(1));
    EXPECT_EQ(controller.greeting, "ok");
    const std::string log = host->transcript();
    int lines = 0;
    for (auto at = log.find("[trust]"); at != log.npos; at = log.find("[trust]", at + 1)) ++lines;
    EXPECT_LT(lines, 20) << "he made the host look up whom it trusts 200 times";
}

}  // namespace
}  // namespace quillomar::e2e
