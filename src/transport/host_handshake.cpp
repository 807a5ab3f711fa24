#include "transport/host_handshake.h"

#include <fmt/format.h>

#include "base/result.h"

namespace quillomar::transport {

using protocol::HostCapability;

HostHandshake::HostHandshake(const protocol::ClientHelloV3& client_hello, std::uint64_t connection_id,
                             const DeviceIdentity& identity, const crypto::CryptoSuite& suite)
    : suite_(&suite),
      identity_(identity),
      connection_id_(connection_id),
      candidate_nonce_(client_hello.candidate_nonce),
      controller_x25519_(client_hello.x25519_public),
      client_hello_(client_hello.message),
      x25519_(suite.x25519_keygen()),
      mlkem_(suite.mlkem_keygen()),
      host_hello_(build_host_hello()) {}

std::expected<HostHandshake, std::string> HostHandshake::answer(const protocol::ClientHelloV3& client_hello,
                                                                std::uint64_t connection_id,
                                                                const DeviceIdentity& identity,
                                                                const crypto::CryptoSuite& suite) {
    HostHandshake handshake(client_hello, connection_id, identity, suite);
    TRY_DO(handshake.feed("CH", MessageDirection::Recv, HandshakeMessageType::ClientHello,
                          client_hello.message));
    TRY_DO(
        handshake.feed("HH", MessageDirection::Send, HandshakeMessageType::HostHello, handshake.host_hello_));
    return handshake;
}

protocol::HostSignatureBinding HostHandshake::binding() const {
    return {identity_.device_id, connection_id_, candidate_nonce_, client_hello_};
}

Bytes HostHandshake::build_host_hello() const {
    const Bytes preimage =
        protocol::host_hello_signature_preimage_v2(binding(), x25519_.public_key, mlkem_.public_key);
    Bytes hello = protocol::host_hello_transcript_v2({candidate_nonce_, x25519_.public_key, mlkem_.public_key,
                                                      identity_.public_key,
                                                      suite_->ed25519_sign(identity_.secret_key, preimage)});
    const Bytes capability =
        protocol::host_capability_preimage_v1(binding(), HostCapability::kEncapsulationExpected);
    protocol::append_host_capability_v1(hello, suite_->ed25519_sign(identity_.secret_key, capability));
    return hello;
}

std::expected<HostHandshake::Judgement, std::string> HostHandshake::judge(
    ByteView client_auth, std::span<const crypto::Ed25519PublicKey> keys, bool allow_password) const {
    TRY(const protocol::ClientAuthV2 auth, protocol::parse_client_auth_v2(client_auth));
    const Bytes preimage = protocol::client_auth_signature_preimage(
        client_auth.first(protocol::ClientAuthV2::kSignedLen), client_hello_, host_hello_, x25519_.public_key,
        protocol::client_auth_context(connection_id_, candidate_nonce_));
    for (const crypto::Ed25519PublicKey& key : keys) {
        if (suite_->ed25519_verify(key, preimage, auth.signature))
            return Judgement{ClientAuthVerdict::Ok, key};
    }
    return Judgement{allow_password ? ClientAuthVerdict::EncryptedChannelPendingPassword
                                    : ClientAuthVerdict::VerificationFailed,
                     std::nullopt};
}

Outcome<std::string> HostHandshake::accept(ByteView client_auth, ClientAuthVerdict verdict) {
    TRY(const protocol::ClientAuthV2 auth, protocol::parse_client_auth_v2(client_auth));
    TRY_DO(feed("CA", MessageDirection::Recv, HandshakeMessageType::ClientAuth, client_auth, verdict));
    mlkem_shared_ = suite_->mlkem_decap(mlkem_.secret, auth.ciphertext);
    return {};
}

std::expected<Bytes, std::string> HostHandshake::host_auth() {
    const crypto::Hash transcript = fsm_.transcript_hash();
    const Bytes preimage = protocol::host_auth_signature_preimage_v2(binding(), transcript);
    Bytes message = protocol::host_auth_transcript_v2(candidate_nonce_, transcript,
                                                      suite_->ed25519_sign(identity_.secret_key, preimage));
    TRY_DO(feed("HA", MessageDirection::Send, HandshakeMessageType::HostAuth, message));
    return message;
}

std::expected<Bytes, std::string> HostHandshake::finished() {
    Bytes message = protocol::encode_finished_v2(candidate_nonce_);
    TRY_DO(feed("FIN", MessageDirection::Send, HandshakeMessageType::Finished, message));
    return message;
}

std::expected<HostHandshake::Sessions, std::string> HostHandshake::derive_sessions() {
    const auto shared = suite_->x25519_dh(x25519_.secret, controller_x25519_);
    if (!shared) return fail("dh: " + base::debug(shared.error()));
    const crypto::Hash transcript = fsm_.transcript_hash();
    auto send = ChannelCipher::derive(transcript, *shared, mlkem_shared_, Direction::HostToController);
    if (!send) return fail("send derive: " + base::debug(send.error()));
    auto receive = ChannelCipher::derive(transcript, *shared, mlkem_shared_, Direction::ControllerToHost);
    if (!receive) return fail("recv derive: " + base::debug(receive.error()));
    x25519_.secret = {};
    mlkem_.secret = {};
    mlkem_shared_ = {};
    return Sessions{*std::move(send), *std::move(receive)};
}

Outcome<std::string> HostHandshake::feed(std::string_view name, MessageDirection direction,
                                         HandshakeMessageType type, ByteView message,
                                         ClientAuthVerdict verdict) {
    const auto state = fsm_.feed(direction, type, message, verdict);
    if (!state) return fail(fmt::format("fsm {}: {}", name, base::debug(state.error())));
    return {};
}

}  // namespace quillomar::transport
