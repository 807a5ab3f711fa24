#pragma once

#include <array>
#include <expected>
#include <optional>
#include <span>
#include <variant>

#include "base/bytes.h"
#include "base/debug_form.h"
#include "crypto/secret_bytes.h"

namespace quillomar::crypto {

namespace crypto_error {
struct BadLength {
    std::size_t expected;
    std::size_t actual;
    DEBUG_FIELDS(BadLength, expected, actual)
};
struct BadSignature {
    DEBUG_NAME(BadSignature)
};
struct AeadAuthFailed {
    DEBUG_NAME(AeadAuthFailed)
};
struct AeadOutputTooSmall {
    std::size_t required;
    std::size_t provided;
    DEBUG_FIELDS(AeadOutputTooSmall, required, provided)
};
struct KemFailure {
    DEBUG_NAME(KemFailure)
};
struct HkdfTooLong {
    std::size_t requested;
    std::size_t max;
    DEBUG_FIELDS(HkdfTooLong, requested, max)
};
}  // namespace crypto_error

using CryptoError =
    std::variant<crypto_error::BadLength, crypto_error::BadSignature, crypto_error::AeadAuthFailed,
                 crypto_error::AeadOutputTooSmall, crypto_error::KemFailure, crypto_error::HkdfTooLong>;

using Hash = std::array<std::uint8_t, 32>;
using Secret32 = SecretBytes<32>;  ///< a symmetric key, a seed, a private key or a shared secret
using X25519PublicKey = std::array<std::uint8_t, 32>;
using Ed25519PublicKey = std::array<std::uint8_t, 32>;
/// Format of an Ed25519 key in signed documents: a prefix that names the algorithm, then the raw key.
using CanonicalPublicKey = std::array<std::uint8_t, 60>;
using Signature = std::array<std::uint8_t, 64>;
using Nonce = std::array<std::uint8_t, 12>;

constexpr std::size_t kAeadTagLen = 16;
constexpr std::size_t kHkdfMaxLen = 255 * 32;

constexpr std::size_t kMlKemPublicKeyLen = 1184;
constexpr std::size_t kMlKemCiphertextLen = 1088;
constexpr std::size_t kMlKemSecretKeyLen = 2400;
using MlKemPublicKey = std::array<std::uint8_t, kMlKemPublicKeyLen>;
using MlKemCiphertext = std::array<std::uint8_t, kMlKemCiphertextLen>;
using MlKemSecretKey = SecretBytes<kMlKemSecretKeyLen>;

struct X25519KeyPair {
    Secret32 secret;
    X25519PublicKey public_key{};
};
struct MlKemKeyPair {
    MlKemSecretKey secret;
    MlKemPublicKey public_key{};
};
struct MlKemEncapsulation {
    MlKemCiphertext ciphertext{};
    Secret32 shared_secret;
};

/// Fills `out` with random bytes from the operating system. Ends the process if there are none.
void fill_random(std::span<std::uint8_t> out);

/// All cryptographic operations of the system. Thread-safe.
///
/// The operations that need random numbers are virtual, so that tests can run a handshake with fixed keys.
class CryptoSuite {
 public:
    virtual ~CryptoSuite() = default;

    // HKDF with SHA-256. An absent or empty salt means 32 zero bytes.
    Secret32 hkdf_extract(std::optional<ByteView> salt, ByteView input_key_material) const;
    std::expected<Bytes, CryptoError> hkdf_expand(const Secret32& key, ByteView info,
                                                  std::size_t length) const;
    /// Like hkdf_expand(), but returns a key of 32 bytes, which is never stored on the heap.
    Secret32 hkdf_expand_key(const Secret32& key, ByteView info) const;

    virtual X25519KeyPair x25519_keygen() const;
    /// Returns KemFailure if the shared secret would be all zeros, which a malicious peer can cause.
    std::expected<Secret32, CryptoError> x25519_dh(const Secret32& own, const X25519PublicKey& peer) const;

    virtual MlKemKeyPair mlkem_keygen() const;
    virtual std::expected<MlKemEncapsulation, CryptoError> mlkem_encap(const MlKemPublicKey& peer) const;
    /// Returns a wrong secret, not an error, if the ciphertext was manipulated.
    Secret32 mlkem_decap(const MlKemSecretKey& own, const MlKemCiphertext& ciphertext) const;

    Signature ed25519_sign(const Secret32& seed, ByteView message) const;
    /// Strict: also rejects small-order points and unreduced scalars.
    std::expected<void, CryptoError> ed25519_verify(const Ed25519PublicKey& key, ByteView message,
                                                    const Signature& signature) const;
    Ed25519PublicKey ed25519_public_from_secret(const Secret32& seed) const;

    // ChaCha20-Poly1305. The tag follows the ciphertext.
    Bytes aead_seal(const Secret32& key, const Nonce& nonce, ByteView associated, ByteView plaintext) const;
    std::expected<Bytes, CryptoError> aead_open(const Secret32& key, const Nonce& nonce, ByteView associated,
                                                ByteView sealed) const;
    /// Encrypts `buffer` in place and appends the tag.
    void aead_seal_in_place(const Secret32& key, const Nonce& nonce, ByteView associated,
                            Bytes& buffer) const;
    /// Decrypts `buffer` in place and removes the tag. Leaves `buffer` unchanged on failure.
    std::expected<void, CryptoError> aead_open_in_place(const Secret32& key, const Nonce& nonce,
                                                        ByteView associated, Bytes& buffer) const;

    Hash transcript_hash(ByteView bytes) const;
};

/// The implementation that all programs use.
const CryptoSuite& default_suite();

}  // namespace quillomar::crypto
