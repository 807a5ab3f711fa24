/*
 * Implements the operations of CryptoSuite, mostly with libsodium. ML-KEM is the exception: the
 * suite draws the random numbers and mlkem768 does the computation. Callers get the suite from
 * default_suite(), which starts libsodium first. Input that a peer can spoil, such as a signature,
 * a tag or a public key, leads to a CryptoError, whereas missing entropy or a failure to start,
 * sign or seal ends the process.
 */
#include "crypto/suite.h"

#include <sodium.h>
#include <unistd.h>

#include "base/end_process.h"
#include "base/result.h"
#include "crypto/mlkem768.h"

namespace quillomar::crypto {
namespace {

using namespace crypto_error;

/// Computes HMAC-SHA-256 of data in several parts, with a key of any length.
class Hmac {
 public:
    explicit Hmac(ByteView key) { crypto_auth_hmacsha256_init(&state_, key.data(), key.size()); }
    // The state is derived from the key, so it is as secret as the key.
    ~Hmac() { sodium_memzero(&state_, sizeof state_); }
    Hmac& add(ByteView bytes) {
        crypto_auth_hmacsha256_update(&state_, bytes.data(), bytes.size());
        return *this;
    }
    void finish(std::uint8_t* out) { crypto_auth_hmacsha256_final(&state_, out); }

 private:
    crypto_auth_hmacsha256_state state_;
};

// Fills `out` with HKDF blocks of 32 bytes. Each is the HMAC of the previous block, `info` and a
// counter that starts at 1. For 42 bytes, the loop runs twice and takes 32 bytes from the first
// block and 10 from the second. The counter is a single byte, so `out` may have at most 255
// blocks, or 8160 bytes.
void expand(const Secret32& key, ByteView info, std::span<std::uint8_t> out) {
    Secret32 block;
    for (std::size_t at = 0, counter = 1; at < out.size(); at += block.size(), ++counter) {
        const std::uint8_t number = static_cast<std::uint8_t>(counter);
        Hmac mac(key.view());
        if (counter > 1) mac.add(block.view());
        // finish() overwrites the block only after add() has consumed its previous content, so one
        // buffer is enough.
        mac.add(info).add({&number, 1}).finish(block.data());
        std::copy_n(block.data(), std::min(block.size(), out.size() - at), out.data() + at);
    }
}

}  // namespace

void fill_random(std::span<std::uint8_t> out) {
    // getentropy() refuses larger requests. A request for 600 bytes is split into 256, 256 and 88.
    constexpr std::size_t kMaxBytesPerCall = 256;
    while (!out.empty()) {
        auto part = out.first(std::min(out.size(), kMaxBytesPerCall));
        if (getentropy(part.data(), part.size()) != 0)
            base::end_process("OS entropy must be available for controller handshake");
        out = out.subspan(part.size());
    }
}

const CryptoSuite& default_suite() {
    // Never destroyed, because threads that are never joined may still encrypt frames while the process ends.
    static const CryptoSuite& suite = [] -> const CryptoSuite& {
        if (sodium_init() < 0) base::end_process("the cryptographic library can't start");
        return *new CryptoSuite();
    }();
    return suite;
}

Secret32 CryptoSuite::hkdf_extract(std::optional<ByteView> salt, ByteView input_key_material) const {
    static constexpr std::uint8_t kNoSalt[32] = {};
    Secret32 key;
    // A missing salt and an empty one are treated alike.
    Hmac(salt && !salt->empty() ? *salt : ByteView(kNoSalt)).add(input_key_material).finish(key.data());
    return key;
}

std::expected<Bytes, CryptoError> CryptoSuite::hkdf_expand(const Secret32& key, ByteView info,
                                                           std::size_t length) const {
    // Checked before the allocation, and before expand(), which has no limit of its own.
    if (length > kHkdfMaxLen) return fail(HkdfTooLong{length, kHkdfMaxLen});
    Bytes out(length);
    expand(key, info, out);
    return out;
}

Secret32 CryptoSuite::hkdf_expand_key(const Secret32& key, ByteView info) const {
    Secret32 derived;
    // The output is exactly one block, so no length check is needed and the call can't fail.
    expand(key, info, derived.mutable_view());
    return derived;
}

X25519KeyPair CryptoSuite::x25519_keygen() const {
    X25519KeyPair pair;
    fill_random(pair.secret.mutable_view());
    // The secret stays as drawn. libsodium clamps the bits that X25519 fixes in a copy, here and
    // in crypto_scalarmult().
    crypto_scalarmult_base(pair.public_key.data(), pair.secret.data());
    return pair;
}

std::expected<Secret32, CryptoError> CryptoSuite::x25519_dh(const Secret32& own,
                                                            const X25519PublicKey& peer) const {
    Secret32 shared;
    // crypto_scalarmult() rejects low-order keys. The comparison catches any other all-zero result.
    if (crypto_scalarmult(shared.data(), own.data(), peer.data()) != 0) return fail(KemFailure{});
    if (sodium_is_zero(shared.data(), shared.size())) return fail(KemFailure{});
    return shared;
}

MlKemKeyPair CryptoSuite::mlkem_keygen() const {
    // The key pair follows from d. The independent z becomes the part of the secret key that
    // yields the substitute secret for an invalid ciphertext.
    Secret32 d, z;
    fill_random(d.mutable_view());
    fill_random(z.mutable_view());
    return mlkem768::keygen(d.view(), z.view());
}

std::expected<MlKemEncapsulation, CryptoError> CryptoSuite::mlkem_encap(const MlKemPublicKey& peer) const {
    // Must be new for each call, since m and the peer's key alone determine the ciphertext and the
    // shared secret.
    Secret32 m;
    fill_random(m.mutable_view());
    return mlkem768::encapsulate(peer, m.view());
}

// Has no error result: a changed ciphertext gives an unrelated secret, so the two sides notice
// only when their keys don't match.
Secret32 CryptoSuite::mlkem_decap(const MlKemSecretKey& own, const MlKemCiphertext& ciphertext) const {
    return mlkem768::decapsulate(own, ciphertext);
}

Signature CryptoSuite::ed25519_sign(const Secret32& seed, ByteView message) const {
    // libsodium signs with an expanded key, the seed followed by the public key. It is rebuilt for
    // each signature and wiped on return, so callers store only the seed.
    SecretBytes<crypto_sign_SECRETKEYBYTES> key;
    Ed25519PublicKey public_key;
    Signature signature;
    if (crypto_sign_seed_keypair(public_key.data(), key.data(), seed.data()) != 0 ||
        crypto_sign_detached(signature.data(), nullptr, message.data(), message.size(), key.data()) != 0) {
        base::end_process("signature operation failed");
    }
    return signature;
}

std::expected<void, CryptoError> CryptoSuite::ed25519_verify(const Ed25519PublicKey& key, ByteView message,
                                                             const Signature& signature) const {
    if (crypto_sign_verify_detached(signature.data(), message.data(), message.size(), key.data()) != 0) {
        return fail(BadSignature{});
    }
    return {};
}

Ed25519PublicKey CryptoSuite::ed25519_public_from_secret(const Secret32& seed) const {
    SecretBytes<crypto_sign_SECRETKEYBYTES> key;
    Ed25519PublicKey public_key;
    crypto_sign_seed_keypair(public_key.data(), key.data(), seed.data());
    return public_key;
}

// Replaces the plaintext with ciphertext and tag. The caller must never use a nonce twice with the
// same key, because that exposes the relation between the two plaintexts and lets tags be forged.
void CryptoSuite::aead_seal_in_place(const Secret32& key, const Nonce& nonce, ByteView associated,
                                     Bytes& buffer) const {
    std::size_t length = buffer.size();
    // Makes room for the tag, so 100 bytes become 116. The length of the plaintext is saved
    // before, and data() is read afterwards because resizing may move the buffer.
    buffer.resize(length + kAeadTagLen);
    if (crypto_aead_chacha20poly1305_ietf_encrypt(buffer.data(), nullptr, buffer.data(), length,
                                                  associated.data(), associated.size(), nullptr, nonce.data(),
                                                  key.data()) != 0) {
        base::end_process("AEAD seal cannot fail for valid sizes");
    }
}

std::expected<void, CryptoError> CryptoSuite::aead_open_in_place(const Secret32& key, const Nonce& nonce,
                                                                 ByteView associated, Bytes& buffer) const {
    // Without this check, the subtraction below would wrap around to a huge length. A buffer that
    // holds only a tag is allowed and opens to an empty plaintext.
    if (buffer.size() < kAeadTagLen) return fail(BadLength{kAeadTagLen, buffer.size()});
    std::size_t length = buffer.size() - kAeadTagLen;
    // Checks the tag before it changes the buffer.
    if (crypto_aead_chacha20poly1305_ietf_decrypt_detached(
            buffer.data(), nullptr, buffer.data(), length, buffer.data() + length, associated.data(),
            associated.size(), nonce.data(), key.data()) != 0) {
        // The buffer keeps its size here, but libsodium has overwritten the ciphertext with zeros,
        // so it can't be tried again with another key.
        return fail(AeadAuthFailed{});
    }
    buffer.resize(length);
    return {};
}

Bytes CryptoSuite::aead_seal(const Secret32& key, const Nonce& nonce, ByteView associated,
                             ByteView plaintext) const {
    Bytes buffer;
    // Reserves space for the tag too, so that sealing in place doesn't have to reallocate and
    // copy.
    buffer.reserve(plaintext.size() + kAeadTagLen);
    buffer.assign(plaintext.begin(), plaintext.end());
    aead_seal_in_place(key, nonce, associated, buffer);
    return buffer;
}

std::expected<Bytes, CryptoError> CryptoSuite::aead_open(const Secret32& key, const Nonce& nonce,
                                                         ByteView associated, ByteView sealed) const {
    // Works on a copy, so the caller's sealed bytes survive even if opening fails.
    Bytes buffer(sealed.begin(), sealed.end());
    TRY_DO(aead_open_in_place(key, nonce, associated, buffer));
    return buffer;
}

Hash CryptoSuite::transcript_hash(ByteView bytes) const {
    Hash hash;
    crypto_hash_sha256(hash.data(), bytes.data(), bytes.size());
    return hash;
}

}  // namespace quillomar::crypto
