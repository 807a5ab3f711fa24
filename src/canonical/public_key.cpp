/*
 * Converts Ed25519 keys between the raw 32 bytes and a canonical form with a prefix, and checks
 * the points they encode. canonical_pubkey_bytes checks a raw key before adding the prefix, and
 * validate_canonical_pubkey strips the prefix before the same check. Both end in
 * validate_ed25519_point.
 */
#include "canonical/public_key.h"

#include <sodium.h>

#include <algorithm>

namespace quillomar::canonical {
namespace {

using namespace std::string_view_literals;

// The sv suffix keeps the NUL after each part: 13 + 15 = 28 bytes, so a canonical key has 28 + 32
// = 60.
constexpr std::string_view kPrefix = "ZQ-pubkey-v1\0ed25519-raw-v1\0"sv;

/// Returns false if the y coordinate, the key without its top bit, is 2^255 - 19 or more.
bool is_reduced(const crypto::Ed25519PublicKey& key) {
    // The key is little-endian, and 2^255 - 19 is ED, thirty bytes FF, then 7F. With the other
    // bytes like this, a first byte of EC is still reduced and ED is not.
    bool ones_between =
        std::all_of(key.begin() + 1, key.end() - 1, [](std::uint8_t byte) { return byte == 0xFF; });
    return !(key[0] >= 0xED && ones_between && (key[31] & 0x7F) == 0x7F);
}

}  // namespace

Outcome<ZqCborError> validate_ed25519_point(const crypto::Ed25519PublicKey& key) {
    static constexpr crypto::Ed25519PublicKey kIdentity = {1};
    if (!is_reduced(key)) return fail(ZqCborError::NonCanonicalEd25519Point);
    crypto::Ed25519PublicKey point = key;
    // Three doublings give 8 times the point, which is the neutral element exactly when the
    // point's order divides 8. The addition also fails for input that isn't on the curve.
    for (int doubling = 0; doubling < 3; ++doubling) {
        crypto::Ed25519PublicKey doubled;
        if (crypto_core_ed25519_add(doubled.data(), point.data(), point.data()) != 0) {
            return fail(ZqCborError::NonCanonicalEd25519Point);
        }
        point = doubled;
    }
    if (point == kIdentity) return fail(ZqCborError::SmallOrderEd25519Point);
    return {};
}

std::optional<crypto::Ed25519PublicKey> raw_key_of(ByteView canonical) {
    crypto::Ed25519PublicKey key;
    if (canonical.size() != kPrefix.size() + key.size() || !text_of(canonical).starts_with(kPrefix)) {
        return {};
    }
    std::copy(canonical.begin() + kPrefix.size(), canonical.end(), key.begin());
    return key;
}

std::expected<crypto::CanonicalPublicKey, ZqCborError> canonical_pubkey_bytes(std::string_view algorithm,
                                                                              ByteView key) {
    crypto::Ed25519PublicKey raw;
    if (algorithm != kEd25519Algorithm || key.size() != raw.size()) {
        return fail(ZqCborError::InvalidPubkeyEncoding);
    }
    std::copy(key.begin(), key.end(), raw.begin());
    TRY_DO(validate_ed25519_point(raw));
    crypto::CanonicalPublicKey canonical;
    // The inner copy returns the position after the prefix, where the key goes.
    std::copy(raw.begin(), raw.end(), std::copy(kPrefix.begin(), kPrefix.end(), canonical.begin()));
    return canonical;
}

Outcome<ZqCborError> validate_canonical_pubkey(ByteView canonical) {
    auto key = raw_key_of(canonical);
    if (!key) return fail(ZqCborError::InvalidPubkeyEncoding);
    return validate_ed25519_point(*key);
}

}  // namespace quillomar::canonical
