#pragma once

#include <cstdint>
#include <deque>
#include <expected>
#include <mutex>
#include <optional>
#include <set>
#include <variant>

#include "base/bytes.h"
#include "base/debug_form.h"
#include "crypto/suite.h"
#include "protocol/handshake/handshake_records.h"

namespace quillomar::transport {

using protocol::HandshakeMessageType;

enum class HandshakeRole { Controller, Host };
enum class MessageDirection { Send, Recv };

enum class HostFsmState : std::uint8_t {
    Idle,
    ClientHelloSent,
    HostHelloSent,
    ClientAuthenticated,
    HostAuthenticated,
    FinishedVerified,
    Active,
    EncryptedChannelPendingPassword,
    Closing,
    Closed,
};

/// The receiver's verdict on the sender of a message.
enum class ClientAuthVerdict : std::uint8_t {
    Ok,
    VerificationFailed,
    AuthExpired,
    Downgrade,
    /// The key is unknown. The controller may send a password once the channel is encrypted.
    EncryptedChannelPendingPassword,
    Move,  ///< never used; handled like EncryptedChannelPendingPassword
};

namespace host_fsm_error {

struct UnexpectedMessage {
    HandshakeMessageType got;
    MessageDirection direction;
    HostFsmState in_state;
    DEBUG_FIELDS(UnexpectedMessage, got, direction, in_state)
};
struct AlreadyTerminal {
    HostFsmState in_state;
    DEBUG_FIELDS(AlreadyTerminal, in_state)
};
struct EmptyPayload {
    HandshakeMessageType kind;
    DEBUG_FIELDS(EmptyPayload, kind)
};
struct PayloadTooLarge {
    HandshakeMessageType kind;
    std::size_t actual;
    DEBUG_FIELDS(PayloadTooLarge, kind, actual)
};
struct VerificationFailed {
    HandshakeMessageType kind;
    DEBUG_FIELDS(VerificationFailed, kind)
};
struct AuthExpired {
    HandshakeMessageType kind;
    DEBUG_FIELDS(AuthExpired, kind)
};
struct DowngradeDetected {
    HandshakeMessageType kind;
    DEBUG_FIELDS(DowngradeDetected, kind)
};
struct ReplayDetected {
    HandshakeMessageType kind;
    DEBUG_FIELDS(ReplayDetected, kind)
};
struct InvalidPasswordPendingTransition {
    HandshakeMessageType kind;
    DEBUG_FIELDS(InvalidPasswordPendingTransition, kind)
};

}  // namespace host_fsm_error

using HostFsmError = std::variant<host_fsm_error::UnexpectedMessage, host_fsm_error::AlreadyTerminal,
                                  host_fsm_error::EmptyPayload, host_fsm_error::PayloadTooLarge,
                                  host_fsm_error::VerificationFailed, host_fsm_error::AuthExpired,
                                  host_fsm_error::DowngradeDetected, host_fsm_error::ReplayDetected,
                                  host_fsm_error::InvalidPasswordPendingTransition>;

/// Checks the order of the handshake's messages and records their transcript, for both roles.
///
/// Both sides pass every message that they send or receive to feed(), byte by byte as on the network. The
/// session's keys are derived from the hash of the transcript, so if a message is changed in transit, both
/// sides get different keys.
class Handshake {
 public:
    static constexpr std::size_t kMaxMessageLen = 8192;

    static Handshake new_controller() { return Handshake(HandshakeRole::Controller); }
    static Handshake new_host() { return Handshake(HandshakeRole::Host); }

    /// Processes the next message. After an error, the handshake has failed.
    std::expected<HostFsmState, HostFsmError> feed(MessageDirection direction, HandshakeMessageType type,
                                                   ByteView message,
                                                   ClientAuthVerdict verdict = ClientAuthVerdict::Ok);

    /// Activates the session of a controller that has sent a correct password.
    void accept_password() {
        if (state_ == HostFsmState::EncryptedChannelPendingPassword) state_ = HostFsmState::Active;
    }

    HostFsmState state() const { return state_; }
    crypto::Hash transcript_hash() const { return crypto::default_suite().transcript_hash(transcript_); }

 private:
    explicit Handshake(HandshakeRole role);
    std::expected<HostFsmState, HostFsmError> accept(MessageDirection direction, HandshakeMessageType type,
                                                     ByteView message, ClientAuthVerdict verdict);

    HandshakeRole role_;
    Bytes transcript_;
    std::size_t accepted_ = 0;
    bool password_pending_ = false;
    HostFsmState state_ = HostFsmState::Idle;
};

namespace handshake {

struct ReplayKey {
    HandshakeMessageType type;
    std::array<std::uint8_t, 32> nonce;
    auto operator<=>(const ReplayKey&) const = default;
};

/// Returns the key that identifies a message of the earlier protocol version. Messages of the current version
/// have none.
std::optional<ReplayKey> replay_key(HandshakeMessageType type, ByteView message);

/// Remembers the last keys. Thread-safe.
class ReplayWindow {
 public:
    static constexpr std::size_t kCapacity = 1024;

    /// Returns false if the key is already known.
    bool remember(const ReplayKey& key);

 private:
    std::mutex keys_lock_;
    std::deque<ReplayKey> oldest_first_;
    std::set<ReplayKey> keys_;
};

}  // namespace handshake
}  // namespace quillomar::transport
