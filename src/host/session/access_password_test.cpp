#include "host/session/access_password.h"

#include <gmock/gmock.h>

#include "base/clock.h"
#include "base/testing/loopback.h"
#include "base/testing/scoped_full_disk.h"
#include "host/passwords/one_time_codes.h"
#include "host/passwords/password_hash.h"
#include "host/trust/testing/account.h"
#include "protocol/control/control_close.h"
#include "protocol/handshake/auth_password.h"
#include "transport/testing/keys.h"

namespace quillomar::host {
namespace {

using protocol::AuthPasswordResult;
using protocol::Frame;
using transport::ChannelCipher;
using transport::Direction;

constexpr std::uint64_t kConnection = 0x1234;

/// A controller that has just completed its handshake with the host.
class AccessPassword : public ::testing::Test {
 protected:
    Frame submission(const std::string& secret, std::uint8_t flags) {
        Frame frame;
        frame.connection_id = kConnection;
        frame.session_marker = Frame::kMarkerV2;
        frame.seq = to_host.next_send_seq(protocol::Channel::Control);
        frame.payload_type = protocol::PayloadType::AuthPassword;
        auto payload = protocol::encode_auth_password_submit({flags, {secret.begin(), secret.end()}}).value();
        frame.payload.assign(payload.begin(), payload.end());
        EXPECT_TRUE(to_host.encrypt_frame(frame));
        return frame;
    }
    void send(const Frame& frame) { send(frame, controller); }
    void send(const Frame& frame, const base::UdpSocket& from) {
        ASSERT_TRUE(from.send_to(frame.encode().value(), listener.local_addr()));
    }

    /// Lets the host handle what was sent. Returns "admitted" or the host's error.
    std::string outcome() {
        link.peer = address;
        PasswordExchange exchange{link, throttle, [this] { return admission_is_current; },
                                  [this](const AuthOutcome& answer) { audited.push_back(answer); }};
        auto handled = handle_auth_password(exchange, config);
        return handled ? "admitted" : handled.error();
    }
    std::string submit(const std::string& secret, std::uint8_t flags = 0) {
        send(submission(secret, flags));
        return outcome();
    }
    /// Returns the host's answer, or std::nullopt if there is none.
    std::optional<AuthPasswordResult> answer() {
        std::array<std::uint8_t, 1400> buffer;
        while (auto received = controller.try_receive_from(buffer)) {
            Frame frame = Frame::decode(ByteView(buffer).first(received->size)).value();
            if (!to_controller.decrypt_frame(frame)) continue;  // copy of an earlier answer
            return protocol::parse_auth_password_result(frame.payload).value();
        }
        return std::nullopt;
    }

    static base::UdpSocket socket_at(const char* address) {
        return base::UdpSocket::bind(base::SocketAddress::parse(address).value()).value();
    }

    testing::HostState state;
    HostSocket listener = HostSocket::bind(testing::kLoopback).value();
    base::UdpSocket controller = testing::loopback_socket();
    base::SocketAddress address = controller.local_address().value();
    ChannelCipher to_host = testing::session(Direction::ControllerToHost);
    SessionLink link{listener, testing::session(Direction::HostToController),
                     testing::session(Direction::ControllerToHost), address, kConnection};
    ChannelCipher to_controller = testing::session(Direction::HostToController);
    AuthThrottle throttle;
    EffectiveHostAuth config;
    bool admission_is_current = true;
    std::vector<AuthOutcome> audited;
};

TEST_F(AccessPassword, PermanentPasswordAdmits) {
    config = {HostAuthMode::PermanentPassword, hash_password_argon2id(bytes_of("correct horse")).value(), ""};
    EXPECT_EQ(submit("wrong horse"), "authorization password denied");
    EXPECT_EQ(answer(), AuthPasswordResult{AuthPasswordResult::Code::Denied});
    EXPECT_EQ(submit("correct horse", 1), "authorization password denied") << "it isn't a one-time code";
    EXPECT_EQ(answer(), AuthPasswordResult{AuthPasswordResult::Code::Denied});
    EXPECT_EQ(submit("correct horse"), "admitted");
    EXPECT_EQ(answer(), AuthPasswordResult{AuthPasswordResult::Code::Accepted});
    EXPECT_EQ(audited, (std::vector<AuthOutcome>{auth_outcome::Denied{1}, auth_outcome::Denied{2},
                                                 auth_outcome::Accepted{}}));

    admission_is_current = false;
    EXPECT_EQ(submit("correct horse"), "password-channel admission superseded before commit");
    EXPECT_EQ(answer(), std::nullopt);
}

TEST_F(AccessPassword, NoPasswordAdmitsInTrustedKeysMode) {
    for (int i = 0; i < 6; ++i) EXPECT_EQ(submit("any"), "authorization password denied");
}

TEST_F(AccessPassword, ControllerWithoutPasswordGetsACloseMessage) {
    Frame ping;
    ping.connection_id = kConnection;
    ping.seq = to_host.next_send_seq(protocol::Channel::Control);
    ping.payload_type = protocol::PayloadType::ControlPing;
    ASSERT_TRUE(to_host.encrypt_frame(ping));
    send(ping);
    EXPECT_EQ(outcome(), "expected AuthPassword, got ControlPing");
    std::array<std::uint8_t, 1400> buffer;
    const auto received = controller.try_receive_from(buffer);
    ASSERT_TRUE(received);
    Frame frame = Frame::decode(ByteView(buffer).first(received->size)).value();
    EXPECT_TRUE(to_controller.decrypt_frame(frame));
    ASSERT_EQ(frame.payload_type, protocol::PayloadType::ControlClose);
    EXPECT_EQ(protocol::ControlCloseBody::decode(frame.payload).code,
              protocol::ControlCloseBody::kPasswordRequired);
}

TEST_F(AccessPassword, RefusalArrivesDespitePacketLoss) {
    EXPECT_EQ(submit("any"), "authorization password denied");
    std::array<std::uint8_t, 1400> lost;
    for (int i = 0; i < 2; ++i) ASSERT_TRUE(controller.try_receive_from(lost));
    EXPECT_EQ(answer(), AuthPasswordResult{AuthPasswordResult::Code::Denied});
}

TEST_F(AccessPassword, OneTimeCodeAdmitsOnce) {
    config.mode = HostAuthMode::OneTime;
    const std::uint64_t now = base::unix_time_ms();
    constexpr std::uint64_t kHour = 3'600'000;  // each attempt takes seconds on a busy computer
    auto phc = [](const char* code) { return hash_password_argon2id(bytes_of(code)).value(); };
    const auto path = one_time_codes_path().value();
    ASSERT_TRUE(save_one_time_codes(
        path, {{phc("expired"), now - 1}, {phc("first"), now + kHour}, {phc("second"), now + kHour}}));

    EXPECT_EQ(submit("second", 0), "authorization password denied");
    EXPECT_EQ(load_one_time_codes(path)->size(), 3U);
    EXPECT_EQ(submit("expired", 1), "authorization password denied");
    EXPECT_EQ(load_one_time_codes(path)->size(), 2U) << "the expired code is removed";
    for (int i = 0; i < 20; ++i) EXPECT_EQ(submit("wrong", 1), "authorization password denied");
    while (answer()) {
    }

    admission_is_current = false;
    EXPECT_EQ(submit("second", 1), "password-channel admission superseded before commit");
    admission_is_current = true;
    EXPECT_EQ(submit("second", 1), "admitted");
    EXPECT_EQ(submit("second", 1), "authorization password denied");
    EXPECT_EQ(submit("first", 1), "admitted");
    EXPECT_EQ(load_one_time_codes(path)->size(), 0U);
    EXPECT_FALSE(std::filesystem::exists(state.file(".one_time_codes.json.lock")));
}

TEST_F(AccessPassword, CodesOfEndedHandshakesArentChecked) {
    config.mode = HostAuthMode::OneTime;
    state.write("one_time_codes.json", "{");
    const auto inbox = std::make_shared<RouterInbox>(1);
    (void)inbox->try_send({submission("code", 1), address});
    inbox->close();
    listener = HostSocket(listener.udp_socket(), inbox);
    EXPECT_EQ(outcome(), "the daemon has ended the handshake");
}

TEST_F(AccessPassword, CodeIsDeniedIfTheStoredOnesAreDamaged) {
    config.mode = HostAuthMode::OneTime;
    state.write("one_time_codes.json", "{");
    EXPECT_THAT(submit("code", 1), ::testing::StartsWith("The one-time codes are damaged: "));
    EXPECT_EQ(answer(), AuthPasswordResult{AuthPasswordResult::Code::Denied});
}

TEST_F(AccessPassword, OneTimeCodeAdmitsOnceEvenIfTheDiskIsFull) {
    config.mode = HostAuthMode::OneTime;
    const std::string phc = hash_password_argon2id(bytes_of("code")).value();
    const auto path = one_time_codes_path().value();
    ASSERT_TRUE(save_one_time_codes(path, {{phc, base::unix_time_ms() + 60'000}}));
    const testing::ScopedFullDisk full;
    EXPECT_EQ(submit("code", 1), "admitted");
    EXPECT_EQ(submit("code", 1), "authorization password denied");
}

TEST_F(AccessPassword, FailuresAreCountedPerAddressAcrossSessions) {
    controller = socket_at("127.0.0.77:0");
    address = controller.local_address().value();
    config = {HostAuthMode::PermanentPassword, hash_password_argon2id(bytes_of("correct horse")).value(), ""};
    for (int i = 0; i < 5; ++i) EXPECT_EQ(submit("wrong"), "authorization password denied");
    while (answer()) {
    }
    controller = socket_at("127.0.0.77:0");
    address = controller.local_address().value();
    EXPECT_TRUE(submit("correct horse").starts_with("authorization password locked out for "));
    auto locked_out = answer().value();
    EXPECT_EQ(locked_out.code, AuthPasswordResult::Code::LockedOut);
    EXPECT_GT(locked_out.retry_after_ms, 290'000U);
}

TEST_F(AccessPassword, FramesOfOtherPeersDontEndTheExchange) {
    config = {HostAuthMode::PermanentPassword, hash_password_argon2id(bytes_of("correct horse")).value(), ""};
    Frame right = submission("correct horse", 0);
    Frame late_copy;  // copy of a handshake frame
    late_copy.connection_id = kConnection;
    late_copy.session_marker = Frame::kMarkerV2;
    late_copy.payload_type = protocol::PayloadType::HsClientAuth;
    Frame forged = right;
    forged.payload[20] ^= 1;
    Frame foreign = right;
    foreign.connection_id ^= 1;
    send(right, testing::loopback_socket());
    send(late_copy);
    send(forged);
    send(foreign);
    send(right);
    EXPECT_EQ(outcome(), "admitted");
}

}  // namespace
}  // namespace quillomar::host
