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
/// How signed documents name an Ed25519 key: a prefix with the algorithm, then the raw key.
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

/// Random bytes from the operating system. Without them the process ends.
void fill_random(std::span<std::uint8_t> out);

/// All cryptography of the system. Any thread may call any operation at any time.
///
/// The operations that draw random numbers are virtual, so that a test can run a handshake with fixed keys.
class CryptoSuite {
 public:
    virtual ~CryptoSuite() = default;

    // HKDF with SHA-256. An absent or empty salt means 32 zero bytes.
    Secret32 hkdf_extract(std::optional<ByteView> salt, ByteView input_key_material) const;
    std::expected<Bytes, CryptoError> hkdf_expand(const Secret32& key, ByteView info,
                                                  std::size_t length) const;
    /// The same for another key, which no heap memory ever holds.
    Secret32 hkdf_expand_key(const Secret32& key, ByteView info) const;

    virtual X25519KeyPair x25519_keygen() const;
    /// Fails with KemFailure when the peer's key gives an all-zero secret.
    std::expected<Secret32, CryptoError> x25519_dh(const Secret32& own, const X25519PublicKey& peer) const;

    virtual MlKemKeyPair mlkem_keygen() const;
    virtual std::expected<MlKemEncapsulation, CryptoError> mlkem_encap(const MlKemPublicKey& peer) const;
    /// A ciphertext that was tampered with gives another secret, not an error.
    Secret32 mlkem_decap(const MlKemSecretKey& own, const MlKemCiphertext& ciphertext) const;

    Signature ed25519_sign(const Secret32& seed, ByteView message) const;
    /// Strict: refuses small-order points and unreduced scalars too.
    std::expected<void, CryptoError> ed25519_verify(const Ed25519PublicKey& key, ByteView message,
                                                    const Signature& signature) const;
    Ed25519PublicKey ed25519_public_from_secret(const Secret32& seed) const;

    // ChaCha20-Poly1305, the tag behind the ciphertext.
    Bytes aead_seal(const Secret32& key, const Nonce& nonce, ByteView associated, ByteView plaintext) const;
    std::expected<Bytes, CryptoError> aead_open(const Secret32& key, const Nonce& nonce, ByteView associated,
                                                ByteView sealed) const;
    /// Seals in place: `buffer` holds the plaintext and grows by the tag.
    void aead_seal_in_place(const Secret32& key, const Nonce& nonce, ByteView associated,
                            Bytes& buffer) const;
    /// Opens in place: `buffer` shrinks to the plaintext, and is untouched on failure.
    std::expected<void, CryptoError> aead_open_in_place(const Secret32& key, const Nonce& nonce,
                                                        ByteView associated, Bytes& buffer) const;

    Hash transcript_hash(ByteView bytes) const;
};

/// The suite that the programs use.
const CryptoSuite& default_suite();

}  // namespace quillomar::crypto
