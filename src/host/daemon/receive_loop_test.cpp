#include "host/daemon/receive_loop.h"

#include <gmock/gmock.h>

#include "base/testing/eventually.h"
#include "host/daemon/testing/client_hello.h"
#include "host/desktop/mock_backend.h"
#include "protocol/control/control_close.h"
#include "transport/controller_handshake.h"
#include "transport/testing/loopback_host.h"

namespace quillomar::host {
namespace {

using protocol::Frame;
using protocol::PayloadType;
using ::testing::HasSubstr;
using ::testing::Not;
using ::testing::internal::CaptureStderr;
using ::testing::internal::GetCapturedStderr;

const base::SocketAddress kLoopback{base::IpAddress::v4(127, 0, 0, 1), 0};

/// Runs a daemon on a separate thread, and provides a socket for a controller.
class ReceiveLoopTest : public ::testing::Test {
 protected:
    const crypto::Secret32 host_seed = testing::seed(1);
    const transport::DeviceKeySigner controller{testing::seed(2)};
    const std::string host_id = testing::identity_of(host_seed).device_id;
    const std::uint64_t connection_id = crypto::derive_connection_id(host_id).value();
    const std::shared_ptr<HostAdmission> admission = std::make_shared<HostAdmission>();
    const std::shared_ptr<base::UdpSocket> socket = new_socket();
    base::SocketAddress daemon;
    std::atomic<bool> stop = false;
    base::Thread thread;

    static std::shared_ptr<base::UdpSocket> new_socket() {
        return std::make_shared<base::UdpSocket>(base::UdpSocket::bind(kLoopback).value());
    }

    void SetUp() override {
        HostSocket listener = HostSocket::bind(kLoopback).value();
        daemon = listener.local_addr();

        const TrustedControllerSet trusted = {{controller.public_key(), std::nullopt}};
        SessionStartContext session;
        session.connection_id = connection_id;
        session.admission = admission;
        session.create_backend = [] { return std::make_shared<MockBackend>(); };
        session.identity = [this] { return testing::identity_of(host_seed); };
        session.trust = [trusted] { return HostTrust{trusted, {}, std::nullopt}; };
        ControllerRouter router(host_id, connection_id, admission, session.gate, session.trust);
        ReceiveLoop loop(std::move(listener), std::move(router), std::move(session));
        thread = base::Thread::start("daemon", [this, loop = std::move(loop)]() mutable {
                     while (!stop) loop.serve_next();
                 }).value();
    }
    void TearDown() override {
        stop = true;
        thread.join();
    }
};

TEST_F(ReceiveLoopTest, SessionContinuesFromTheControllersNewAddress) {
    const auto connect = [&](const std::shared_ptr<base::UdpSocket>& from) {
        transport::UdpFrameTransport transport(from, daemon);
        const auto sessions = transport::run_controller_handshake(
            transport, controller, {connection_id, host_id, std::nullopt, std::nullopt, testing::kTimeout});
        EXPECT_TRUE(sessions) << transport::message(sessions.error());
        const auto gets_video = [&] {
            std::array<std::uint8_t, Frame::kMaxLen> datagram;
            const auto received =
                from->receive_from(datagram, base::monotonic_now() + testing::kTimeout).value();
            return Frame::decode(ByteView(datagram).first(received.size))->payload_type ==
                   PayloadType::VideoChunk;
        };
        while (!gets_video()) {
        }
    };
    CaptureStderr();
    connect(socket);
    connect(new_socket());
    const std::string log = GetCapturedStderr();
    EXPECT_THAT(log, HasSubstr("routing to active session " + socket->local_address()->text()));
    EXPECT_THAT(log, Not(HasSubstr("session error"))) << log;
}

TEST_F(ReceiveLoopTest, AcceptsAReconnectBeforeTheOldSessionHasEnded) {
    const auto next_frame = [](const std::shared_ptr<base::UdpSocket>& from) {
        std::array<std::uint8_t, Frame::kMaxLen> datagram;
        const auto received = from->receive_from(datagram, base::monotonic_now() + testing::kTimeout).value();
        return Frame::decode(ByteView(datagram).first(received.size)).value();
    };
    transport::UdpFrameTransport transport(socket, daemon);
    auto sessions =
        transport::run_controller_handshake(
            transport, controller, {connection_id, host_id, std::nullopt, std::nullopt, testing::kTimeout})
            .value();
    while (next_frame(socket).payload_type != PayloadType::VideoChunk) {
    }

    const auto back = new_socket();
    const auto send_client_hello = [&](ByteView cookie) {
        const auto hello = testing::client_hello(connection_id, testing::KeyHolder(2), 1, cookie);
        EXPECT_TRUE(back->send_to(hello.encode().value(), daemon));
    };
    send_client_hello({});
    const Frame retry = next_frame(back);
    Frame close;
    close.connection_id = connection_id;
    close.payload_type = PayloadType::ControlClose;
    close.seq = sessions.to_host.next_send_seq(close.channel);
    close.payload = protocol::ControlCloseBody{.code = 0, .detail = 0}.encode();
    ASSERT_TRUE(sessions.to_host.encrypt_frame(close));
    ASSERT_TRUE(socket->send_to(close.encode().value(), daemon));
    send_client_hello(protocol::parse_hello_retry_cookie(retry.payload).value().cookie);
    EXPECT_EQ(next_frame(back).payload_type, PayloadType::HsChunk) << "chunk of a HostHello";
}

TEST_F(ReceiveLoopTest, ReportsToASecondControllerThatTheHostIsBusy) {
    const auto place = HostAdmission::begin(admission, base::monotonic_now(), AdmissionIdentity::password());
    ASSERT_TRUE(admission->commit_admission(*place));

    const auto ask = [&](ByteView cookie) {
        const auto hello = testing::client_hello(connection_id, testing::KeyHolder(2), 1, cookie);
        EXPECT_TRUE(socket->send_to(hello.encode().value(), daemon));
        std::array<std::uint8_t, Frame::kMaxLen> answer;
        return Frame::decode(
                   ByteView(answer).first(
                       socket->receive_from(answer, base::monotonic_now() + testing::kTimeout).value().size))
            .value();
    };
    const Frame retry = ask({});
    ASSERT_EQ(retry.payload_type, PayloadType::HsHelloRetryCookie);
    const Frame notice = ask(protocol::parse_hello_retry_cookie(retry.payload).value().cookie);
    EXPECT_EQ(notice.payload_type, PayloadType::ControlClose);
    EXPECT_EQ(notice.connection_id, connection_id);
    EXPECT_EQ(notice.payload, (Bytes{0xE0, 0x07}));
}

}  // namespace
}  // namespace quillomar::host
