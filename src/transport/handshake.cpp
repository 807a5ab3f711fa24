#include "transport/handshake.h"

#include "base/make_leaked.h"
#include "base/result.h"
#include "protocol/handshake/enveloped_handshake.h"

namespace quillomar::transport {

using namespace host_fsm_error;

namespace {

struct Step {
    MessageDirection controller;  ///< on the controller's side; the host's direction is the opposite
    HostFsmState controller_state;
    HostFsmState host_state;
};

/// The states after each of the five messages, which have the types 1 to 5 in this order.
constexpr Step kSteps[] = {
    {MessageDirection::Send, HostFsmState::ClientHelloSent, HostFsmState::HostHelloSent},
    {MessageDirection::Recv, HostFsmState::ClientAuthenticated, HostFsmState::HostHelloSent},
    {MessageDirection::Send, HostFsmState::ClientAuthenticated, HostFsmState::HostAuthenticated},
    {MessageDirection::Recv, HostFsmState::FinishedVerified, HostFsmState::HostAuthenticated},
    {MessageDirection::Recv, HostFsmState::Active, HostFsmState::Active},
};

handshake::ReplayWindow& process_replay_window() {
    static auto& window = base::make_leaked<handshake::ReplayWindow>();
    return window;
}

}  // namespace

Handshake::Handshake(HandshakeRole role) : role_(role) {
    base::ByteWriter(transcript_).text("quillomar-handshake-v1");
}

std::expected<HostFsmState, HostFsmError> Handshake::feed(MessageDirection direction,
                                                          HandshakeMessageType type, ByteView message,
                                                          ClientAuthVerdict verdict) {
    if (state_ >= HostFsmState::Active) return fail(AlreadyTerminal{state_});
    auto next = accept(direction, type, message, verdict);
    state_ = next.value_or(HostFsmState::Closing);
    return next;
}

std::expected<HostFsmState, HostFsmError> Handshake::accept(MessageDirection direction,
                                                            HandshakeMessageType type, ByteView message,
                                                            ClientAuthVerdict verdict) {
    const Step& step = kSteps[accepted_];
    const bool is_controller = role_ == HandshakeRole::Controller;
    if (static_cast<std::size_t>(type) != accepted_ + 1 || (direction == step.controller) != is_controller) {
        return fail(UnexpectedMessage{type, direction, state_});
    }
    if (message.empty()) return fail(EmptyPayload{type});
    if (message.size() > kMaxMessageLen) return fail(PayloadTooLarge{type, message.size()});
    base::ByteWriter(transcript_)
        .u8(static_cast<std::uint8_t>(type))
        .u32(static_cast<std::uint32_t>(message.size()))
        .bytes(message);

    switch (verdict) {
        case ClientAuthVerdict::Ok: break;
        case ClientAuthVerdict::VerificationFailed: return fail(VerificationFailed{type});
        case ClientAuthVerdict::AuthExpired: return fail(AuthExpired{type});
        case ClientAuthVerdict::Downgrade: return fail(DowngradeDetected{type});
        case ClientAuthVerdict::EncryptedChannelPendingPassword:
        case ClientAuthVerdict::Move:
            if (is_controller || type != HandshakeMessageType::ClientAuth) {
                return fail(InvalidPasswordPendingTransition{type});
            }
            password_pending_ = true;
    }
    if (verdict == ClientAuthVerdict::Ok && direction == MessageDirection::Recv) {
        const auto key = handshake::replay_key(type, message);
        if (key && !process_replay_window().remember(*key)) return fail(ReplayDetected{type});
    }

    ++accepted_;
    const HostFsmState next = is_controller ? step.controller_state : step.host_state;
    return next == HostFsmState::Active && password_pending_ ? HostFsmState::EncryptedChannelPendingPassword
                                                             : next;
}

namespace handshake {

std::optional<ReplayKey> replay_key(HandshakeMessageType type, ByteView message) {
    using namespace protocol::enveloped;
    const auto decoded = HandshakeMessage::decode(message);
    if (!decoded) return std::nullopt;
    if (const auto* hello = std::get_if<ClientHello>(&decoded->record);
        hello && type == HandshakeMessageType::ClientHello) {
        return ReplayKey{type, hello->controller_nonce};
    }
    if (const auto* hello = std::get_if<HostHello>(&decoded->record);
        hello && type == HandshakeMessageType::HostHello) {
        return ReplayKey{type, hello->host_nonce};
    }
    return std::nullopt;
}

bool ReplayWindow::remember(const ReplayKey& key) {
    std::lock_guard lock(keys_lock_);
    if (keys_.contains(key)) return false;
    if (oldest_first_.size() >= kCapacity) {
        keys_.erase(oldest_first_.front());
        oldest_first_.pop_front();
    }
    oldest_first_.push_back(key);
    keys_.insert(key);
    return true;
}

}  // namespace handshake
}  // namespace quillomar::transport
