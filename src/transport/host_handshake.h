#pragma once

#include <cstdint>
#include <expected>
#include <optional>
#include <span>
#include <string>

#include "transport/channel_cipher.h"
#include "transport/handshake.h"
#include "transport/identity.h"

namespace quillomar::transport {

/// The host's side of one handshake, both for new sessions and for sessions that move to another address.
///
///     TRY(auto handshake, HostHandshake::answer(hello, connection_id, identity));   // send host_hello()
///     TRY(auto judgement, handshake.judge(client_auth, keys_admitted_here, allow_password));
///     TRY_DO(handshake.accept(client_auth, judgement.verdict));                     // admit the controller
///     TRY(Bytes host_auth, handshake.host_auth());                                  // send both
///     TRY(Bytes finished, handshake.finished());
///     TRY(auto sessions, handshake.derive_sessions());
///
/// Errors are messages for the log, such as `fsm CA: ...`.
class HostHandshake {
 public:
    struct Judgement {
        ClientAuthVerdict verdict;
        std::optional<crypto::Ed25519PublicKey> controller_key;  ///< set only for the verdict Ok
    };
    struct Sessions {
        ChannelCipher send;
        ChannelCipher receive;
    };

    /// Generates the keys of this handshake and signs the HostHello with the host's identity.
    static std::expected<HostHandshake, std::string> answer(
        const protocol::ClientHelloV3& client_hello, std::uint64_t connection_id,
        const DeviceIdentity& identity, const crypto::CryptoSuite& suite = crypto::default_suite());

    const Bytes& host_hello() const { return host_hello_; }

    /// Returns the verdict Ok and the first of `keys` that has signed the ClientAuth. Pass only keys that may
    /// control this host.
    std::expected<Judgement, std::string> judge(ByteView client_auth,
                                                std::span<const crypto::Ed25519PublicKey> keys,
                                                bool allow_password) const;

    /// Continues the handshake with this verdict. An unfavourable verdict ends it and is returned as an
    /// error.
    Outcome<std::string> accept(ByteView client_auth, ClientAuthVerdict verdict);

    std::expected<Bytes, std::string> host_auth();
    std::expected<Bytes, std::string> finished();

    /// Once Finished is created, returns Active for a trusted key, or EncryptedChannelPendingPassword for a
    /// controller that must still send a password.
    HostFsmState state() const { return fsm_.state(); }
    void accept_password() { fsm_.accept_password(); }

    /// Call this only once, because it wipes the secrets of the handshake.
    std::expected<Sessions, std::string> derive_sessions();

 private:
    HostHandshake(const protocol::ClientHelloV3& client_hello, std::uint64_t connection_id,
                  const DeviceIdentity& identity, const crypto::CryptoSuite& suite);
    protocol::HostSignatureBinding binding() const;
    Bytes build_host_hello() const;
    Outcome<std::string> feed(std::string_view name, MessageDirection direction, HandshakeMessageType type,
                              ByteView message, ClientAuthVerdict verdict = ClientAuthVerdict::Ok);

    const crypto::CryptoSuite* suite_;
    DeviceIdentity identity_;
    std::uint64_t connection_id_;
    protocol::CandidateNonce candidate_nonce_;
    crypto::X25519PublicKey controller_x25519_;
    Bytes client_hello_;
    crypto::X25519KeyPair x25519_;
    crypto::MlKemKeyPair mlkem_;
    Bytes host_hello_;
    crypto::Secret32 mlkem_shared_;
    Handshake fsm_ = Handshake::new_host();
};

}  // namespace quillomar::transport
