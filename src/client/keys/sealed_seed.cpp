/*
 * Encrypts a seed with a new content key and wraps that content key for a key of the key store.
 * Fields of the record and of the key store key go in as associated data, which ties the
 * ciphertext to both. The blob holds all parts needed to decrypt it except the private key.
 * Callers run check_binding() before open(), because open() doesn't see the record.
 */
#include "client/keys/sealed_seed.h"

#include "base/utf8.h"
#include "client/keys/content_key_wrap.h"
#include "crypto/aes_gcm.h"
#include "protocol/relay/relay_fields.h"

namespace quillomar::client {
namespace {

using crypto::LockedSecret;
using crypto::Secret32;
using Error = transport::ControllerKeyCustodyError;

// The explicit length keeps the zero byte at the end, which would be lost if the length were taken
// from the literal.
constexpr std::string_view kMagic("ZQCKSB1\0", 8);
constexpr std::uint16_t kFormatVersion = 1;
constexpr std::uint16_t kAlgorithm = 1;
constexpr std::string_view kScheme = "aes-256-gcm+canonical-aad-v1";
constexpr std::string_view kLabel = "attacker-controlled-ignored";  // ignored by all readers

/// Returns the data to which a seed is bound. If any of it changes, the seed can't be decrypted.
Bytes binding(const LocalControllerKeyRecord& record, const KeyStoreKey& guard) {
    // check_binding() builds these bytes again and compares them with the stored ones, so a change
    // of order, fields or constants would make stored keys unusable. The lengths keep neighbouring
    // fields apart: account "ab" with id "c" differs from account "a" with id "bc".
    return protocol::RelayWriter()
        .long_text("ZQ-controller-custody-aad-v1")
        .u16(1)
        .u16(kAlgorithm)
        .long_text(kScheme)
        .long_text(record.account_id)
        .long_text(record.controller_key_id)
        .long_text(KeyStoreKey::kBackend)
        .long_bytes(guard.public_key())
        .long_bytes(crypto::default_suite().transcript_hash(guard.public_key()))
        .long_text(guard.reference())
        .long_bytes(record.canonical_controller_pubkey)
        .long_bytes(record.controller_pubkey_digest)
        .u64(record.created_at_ms)
        .take();
}

Outcome<Error> check_guard(const LocalControllerKeyRecord& record, const KeyStoreKey& guard) {
    TRY_DO(guard.verify());
    if (record.key_storage_backend != KeyStoreKey::kBackend ||
        record.non_exportable_private_key_ref != guard.reference()) {
        return fail(Error::ProvenanceMismatch);
    }
    return {};
}

}  // namespace

std::expected<SealedControllerSeedBlob, Error> SealedControllerSeedBlob::seal(
    const Secret32& seed, const LocalControllerKeyRecord& record, const KeyStoreKey& guard) {
    // Done before anything is encrypted, so a seed is never sealed with a key that the record
    // doesn't name.
    TRY_DO(check_guard(record, guard));
    Secret32 random;
    crypto::fill_random(random.mutable_view());
    TRY(const LockedSecret content_key, lock_secret(random));
    SealedControllerSeedBlob blob{
        .algorithm = kAlgorithm, .associated = binding(record, guard), .platform_key_blob = guard.blob()};
    // Must be filled before the encryption below. The content key encrypts just this one seed, so
    // no nonce is used twice with it.
    crypto::fill_random(blob.nonce);
    blob.ciphertext = crypto::aes_gcm_seal(*content_key, blob.nonce, blob.associated, seed.view());
    TRY(blob.wrapped_content_key, wrap_content_key(*content_key, guard.public_key()));
    return blob;
}

Bytes SealedControllerSeedBlob::encode() const {
    return protocol::RelayWriter(kMagic)
        .u16(kFormatVersion)
        .u16(algorithm)
        .long_text(kLabel)
        .long_bytes(nonce)
        .long_bytes(ciphertext)
        .long_bytes(wrapped_content_key)
        .long_bytes(associated)
        .long_bytes(platform_key_blob)
        .take();
}

std::expected<SealedControllerSeedBlob, Error> SealedControllerSeedBlob::decode(ByteView encoded) {
    base::ByteReader reader(encoded);
    // If the magic is wrong, the version isn't read and the fields below start at the wrong place.
    // That does no harm, as the blob is refused anyway.
    const bool known = text_of(reader.take(kMagic.size())) == kMagic && reader.u16() == kFormatVersion;
    SealedControllerSeedBlob blob{.algorithm = reader.u16()};
    const ByteView label = reader.take(reader.u32());
    const ByteView nonce = reader.take(reader.u32());
    blob.ciphertext = to_bytes(reader.take(reader.u32()));
    blob.wrapped_content_key = to_bytes(reader.take(reader.u32()));
    blob.associated = to_bytes(reader.take(reader.u32()));
    // This last field may be absent and then stays empty, but if there are bytes left they must
    // form exactly one field.
    if (reader.remaining() > 0) blob.platform_key_blob = to_bytes(reader.take(reader.u32()));

    // All fields are judged together after reading. The nonce must have the exact size because it
    // is copied into a fixed array below, and a ciphertext shorter than the authentication tag
    // can't be valid.
    if (!known || !reader.finished() || !base::is_utf8(label) || nonce.size() != blob.nonce.size() ||
        blob.ciphertext.size() < crypto::kAeadTagLen || blob.wrapped_content_key.empty() ||
        blob.associated.empty()) {
        return fail(Error::BlobCorrupt);
    }
    std::ranges::copy(nonce, blob.nonce.begin());
    return blob;
}

Outcome<Error> SealedControllerSeedBlob::check_binding(const LocalControllerKeyRecord& record,
                                                       const KeyStoreKey& guard) const {
    TRY_DO(check_guard(record, guard));
    // Comes before the comparison because binding() uses the constant kAlgorithm, not the blob's
    // value, and so wouldn't notice a difference.
    if (algorithm != kAlgorithm) return fail(Error::AlgorithmMismatch);
    if (associated != binding(record, guard)) return fail(Error::ProvenanceMismatch);
    return {};
}

std::expected<LockedSecret, Error> SealedControllerSeedBlob::open(const KeyStoreKey& guard) const {
    TRY(const LockedSecret content_key, unwrap_content_key(wrapped_content_key, guard));
    const auto seed = crypto::aes_gcm_open(*content_key, nonce, associated, ciphertext);
    // The decryption fails if the ciphertext, nonce or associated data were changed. The size has
    // to be tested too, since the span below has a fixed length and a mismatch would be undefined
    // behaviour.
    if (!seed || seed->size() != Secret32::size()) return fail(Error::DecryptAuthFailed);
    return lock_secret(Secret32(std::span<const std::uint8_t, Secret32::size()>(*seed)));
}

}  // namespace quillomar::client
