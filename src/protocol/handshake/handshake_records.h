#pragma once

#include <array>
#include <cstdint>
#include <expected>
#include <optional>
#include <string>
#include <string_view>

#include "base/bytes.h"
#include "base/debug_form.h"
#include "crypto/suite.h"

/// The handshake messages between controller and host, in this order:
///
///     controller                                     host
///     ClientHello, without a cookie       ->
///                                         <-         HelloRetryCookie: prove that you receive
///                                                    at your address
///     ClientHello, with the cookie        ->
///                                         <-         HostHello: identity, ephemeral keys, capability record
///     ClientAuth: ciphertext, signature   ->
///                                         <-         HostAuth, Finished
///
/// All signatures cover the exact bytes of the ClientHello with the cookie.
namespace quillomar::protocol {

enum class HandshakeMessageType : std::uint8_t { ClientHello = 1, HostHello, ClientAuth, HostAuth, Finished };

/// Identifies a connection attempt. The host repeats it in all its messages.
using CandidateNonce = std::array<std::uint8_t, 32>;
using RetryNonce = std::array<std::uint8_t, 16>;

// ClientHello

struct ClientHelloV3 {
    static constexpr std::size_t kMaxCookieLen = 128;

    CandidateNonce candidate_nonce;
    /// Generated for this attempt, so it doesn't identify the controller.
    crypto::X25519PublicKey x25519_public;
    Bytes cookie;                 ///< empty in the first ClientHello
    crypto::Signature signature;  ///< made with the controller's key; not verified by the parser
    Bytes message;                ///< the whole message as received

    ByteView signature_preimage() const { return ByteView(message).first(message.size() - signature.size()); }
    bool is_signed_by(const crypto::Ed25519PublicKey& key) const;
};

Bytes client_hello_signature_preimage_v3(const CandidateNonce& candidate_nonce,
                                         const crypto::X25519PublicKey& x25519_public, ByteView cookie);
std::expected<Bytes, std::string> build_client_hello_v3(const CandidateNonce& candidate_nonce,
                                                        const crypto::X25519PublicKey& x25519_public,
                                                        ByteView cookie, const crypto::Signature& signature);
std::expected<ClientHelloV3, std::string> parse_client_hello_v3(ByteView payload);

// HelloRetryCookie

struct HelloRetryCookie {
    static constexpr std::size_t kMinCookieLen = 64;
    static constexpr std::size_t kMaxCookieLen = 128;

    CandidateNonce candidate_nonce;
    RetryNonce retry_nonce;
    Bytes cookie;
};

std::expected<Bytes, std::string> encode_hello_retry_v2(const CandidateNonce& candidate_nonce,
                                                        const RetryNonce& retry_nonce, ByteView cookie);
std::expected<HelloRetryCookie, std::string> parse_hello_retry_cookie(ByteView payload);

// HostHello

struct HostHelloV2 {
    static constexpr std::size_t kLen = 1352;

    CandidateNonce candidate_nonce;
    crypto::X25519PublicKey x25519_public;
    crypto::MlKemPublicKey mlkem_public;
    crypto::Ed25519PublicKey identity;
    /// Signature of host_hello_signature_preimage_v2() with the host's identity key.
    crypto::Signature signature;
};

Bytes host_hello_transcript_v2(const HostHelloV2& hello);
/// Returns an error if the HostHello answers another attempt than `own_nonce`.
std::expected<HostHelloV2, std::string_view> parse_host_hello_v2(ByteView payload,
                                                                 const CandidateNonce& own_nonce);
/// Returns true if the payload begins like a HostHello for another attempt.
bool is_host_hello_of_other_attempt(ByteView payload, const CandidateNonce& own_nonce);

/// The host's capabilities in the last 76 bytes of a HostHello.
struct HostCapability {
    /// The host never sends a session key unencrypted.
    static constexpr std::uint32_t kEncapsulationExpected = 1;

    std::uint32_t flags;
    crypto::Signature signature;  ///< signature of host_capability_preimage_v1() with the host's identity key
};

void append_host_capability_v1(Bytes& host_hello, const crypto::Signature& signature);
std::optional<HostCapability> parse_host_capability_v1(ByteView host_hello);

/// The data that all signatures of the host cover.
struct HostSignatureBinding {
    std::string_view host_id;
    std::uint64_t connection_id;
    const CandidateNonce& candidate_nonce;
    ByteView client_hello;
};

Bytes host_hello_signature_preimage_v2(const HostSignatureBinding& binding,
                                       const crypto::X25519PublicKey& x25519_public,
                                       const crypto::MlKemPublicKey& mlkem_public);
Bytes host_capability_preimage_v1(const HostSignatureBinding& binding, std::uint32_t flags);
Bytes host_auth_signature_preimage_v2(const HostSignatureBinding& binding,
                                      const crypto::Hash& transcript_hash);

// ClientAuth

struct ClientAuthV2 {
    static constexpr std::size_t kSignedLen = 1096;  ///< length of the tag and the ciphertext
    static constexpr std::size_t kLen = 1160;

    crypto::MlKemCiphertext ciphertext;
    crypto::Signature signature;  ///< signature of client_auth_signature_preimage() with the controller's key
};

/// Returns the message without its signature. The caller signs it and appends the signature.
Bytes client_auth_signed_part(const crypto::MlKemCiphertext& ciphertext);
std::expected<ClientAuthV2, std::string> parse_client_auth_v2(ByteView payload);

Bytes client_auth_signature_preimage(ByteView client_auth_signed_part, ByteView client_hello,
                                     ByteView host_hello, ByteView host_x25519_public, ByteView context);
/// Returns the last part of the preimage: connection id, "ZQV2", nonce.
std::array<std::uint8_t, 44> client_auth_context(std::uint64_t connection_id,
                                                 const CandidateNonce& candidate_nonce);

// HostAuth and Finished

Bytes host_auth_transcript_v2(const CandidateNonce& candidate_nonce, const crypto::Hash& transcript_hash,
                              const crypto::Signature& signature);
Bytes encode_finished_v2(const CandidateNonce& candidate_nonce);
/// Checks the tag and the nonce. The other fields are verified indirectly, because they are part of the
/// transcript.
bool is_host_auth_v2(ByteView payload, const CandidateNonce& own_nonce);
bool is_finished_v2(ByteView payload, const CandidateNonce& own_nonce);

}  // namespace quillomar::protocol
