#include "transport/handshake.h"

#include <gtest/gtest.h>

namespace quillomar::transport {
namespace {

using enum HandshakeMessageType;
using enum MessageDirection;
using State = HostFsmState;

const Bytes kMessage = {1, 2, 3};

std::string error_of(const std::expected<HostFsmState, HostFsmError>& result) {
    return result ? "" : base::debug(result.error());
}

/// Returns a handshake that has processed the first `count` messages.
Handshake after(HandshakeRole role, int count, ClientAuthVerdict client_auth = ClientAuthVerdict::Ok) {
    const bool host = role == HandshakeRole::Host;
    Handshake handshake = host ? Handshake::new_host() : Handshake::new_controller();
    for (int type = 1; type <= count; ++type) {
        const bool from_controller = type == 1 || type == 3;
        const auto verdict = type == 3 ? client_auth : ClientAuthVerdict::Ok;
        EXPECT_TRUE(handshake.feed(from_controller == host ? Recv : Send, HandshakeMessageType(type),
                                   kMessage, verdict));
    }
    return handshake;
}

TEST(Handshake, BothRolesReachTheSameTranscript) {
    const State controller[] = {State::Idle,
                                State::ClientHelloSent,
                                State::ClientAuthenticated,
                                State::ClientAuthenticated,
                                State::FinishedVerified,
                                State::Active};
    const State host[] = {State::Idle,
                          State::HostHelloSent,
                          State::HostHelloSent,
                          State::HostAuthenticated,
                          State::HostAuthenticated,
                          State::Active};
    for (int count = 0; count <= 5; ++count) {
        const Handshake of_controller = after(HandshakeRole::Controller, count);
        const Handshake of_host = after(HandshakeRole::Host, count);
        EXPECT_EQ(of_controller.state(), controller[count]);
        EXPECT_EQ(of_host.state(), host[count]);
        EXPECT_EQ(of_controller.transcript_hash(), of_host.transcript_hash());
    }
}

TEST(Handshake, AnyErrorEndsIt) {
    Handshake twice = after(HandshakeRole::Host, 1);
    EXPECT_EQ(error_of(twice.feed(Recv, ClientHello, kMessage)),
              "UnexpectedMessage { got: ClientHello, direction: Recv, in_state: HostHelloSent }");
    EXPECT_EQ(error_of(twice.feed(Send, HostHello, kMessage)), "AlreadyTerminal { in_state: Closing }");

    struct Case {
        HandshakeRole role;
        int processed;
        MessageDirection direction;
        HandshakeMessageType type;
        Bytes message;
        ClientAuthVerdict verdict;
        const char* error;
    };
    using enum HandshakeRole;
    using enum ClientAuthVerdict;
    const Case cases[] = {
        {Controller, 1, Send, HostHello, kMessage, Ok,
         "UnexpectedMessage { got: HostHello, direction: Send, in_state: ClientHelloSent }"},
        {Controller, 3, Recv, HandshakeMessageType::Finished, kMessage, Ok,
         "UnexpectedMessage { got: Finished, direction: Recv, in_state: ClientAuthenticated }"},
        {Controller, 5, Recv, HandshakeMessageType::Finished, kMessage, Ok,
         "AlreadyTerminal { in_state: Active }"},
        {Host, 0, Recv, ClientHello, {}, Ok, "EmptyPayload { kind: ClientHello }"},
        {Host, 0, Recv, ClientHello, Bytes(8193), Ok, "PayloadTooLarge { kind: ClientHello, actual: 8193 }"},
        {Host, 2, Recv, ClientAuth, kMessage, VerificationFailed, "VerificationFailed { kind: ClientAuth }"},
        {Host, 2, Recv, ClientAuth, kMessage, AuthExpired, "AuthExpired { kind: ClientAuth }"},
        {Host, 2, Recv, ClientAuth, kMessage, Downgrade, "DowngradeDetected { kind: ClientAuth }"},
        {Host, 0, Recv, ClientHello, kMessage, EncryptedChannelPendingPassword,
         "InvalidPasswordPendingTransition { kind: ClientHello }"},
        {Controller, 2, Send, ClientAuth, kMessage, EncryptedChannelPendingPassword,
         "InvalidPasswordPendingTransition { kind: ClientAuth }"},
    };
    for (const Case& test : cases) {
        Handshake handshake = after(test.role, test.processed);
        EXPECT_EQ(error_of(handshake.feed(test.direction, test.type, test.message, test.verdict)),
                  test.error);
    }
}

TEST(Handshake, BecomesActiveOnceThePasswordIsAccepted) {
    Handshake handshake = after(HandshakeRole::Host, 5, ClientAuthVerdict::EncryptedChannelPendingPassword);
    EXPECT_EQ(handshake.state(), State::EncryptedChannelPendingPassword);
    handshake.accept_password();
    EXPECT_EQ(handshake.state(), State::Active);

    Handshake unfinished = after(HandshakeRole::Host, 4, ClientAuthVerdict::EncryptedChannelPendingPassword);
    unfinished.accept_password();
    EXPECT_EQ(unfinished.state(), State::HostAuthenticated);
}

TEST(Handshake, RejectsAReplayedHelloOfTheEarlierProtocol) {
    Bytes body(6 + 32);  // a HostHello as the controller receives it
    body[6] = 0x77;
    body.resize(6 + 32 + 32 + 1184 + 32);
    base::ByteWriter(body).u16(0).bytes(Bytes(32));
    Bytes hello;
    base::ByteWriter(hello).u8(2).u8(0).u16(static_cast<std::uint16_t>(body.size())).bytes(body);

    EXPECT_EQ(error_of(after(HandshakeRole::Controller, 1).feed(Recv, HostHello, hello)), "");
    EXPECT_EQ(error_of(after(HandshakeRole::Controller, 1).feed(Recv, HostHello, hello)),
              "ReplayDetected { kind: HostHello }");
}

TEST(HandshakeReplayWindow, EvictsTheOldestOf1024) {
    handshake::ReplayWindow window;
    auto key = [](std::size_t i) {
        return handshake::ReplayKey{ClientHello,
                                    {static_cast<std::uint8_t>(i), static_cast<std::uint8_t>(i >> 8)}};
    };
    for (std::size_t i = 0; i < 1024; ++i) EXPECT_TRUE(window.remember(key(i)));
    EXPECT_FALSE(window.remember(key(0)));
    EXPECT_TRUE(window.remember(key(1024)));
    EXPECT_FALSE(window.remember(key(1)));
    EXPECT_TRUE(window.remember(key(0)));
}

}  // namespace
}  // namespace quillomar::transport
