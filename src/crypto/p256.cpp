/*
 * Implements P-256 key generation and key agreement with OpenSSL. Secrets pass through
 * scalar_of(), which refuses numbers outside the valid range, and peer keys are decoded and
 * checked before any multiplication. Invalid input yields std::nullopt, while a failure of the
 * library itself ends the process through require().
 */
#include "crypto/p256.h"

#include <openssl/ec.h>
#include <openssl/obj_mac.h>

#include <memory>

#include "base/end_process.h"

namespace quillomar::crypto {
namespace {

// Both functions wipe the memory before they free it, since a number may be a private key and a
// point may be a shared secret.
struct Release {
    void operator()(EC_POINT* point) const { EC_POINT_clear_free(point); }
    void operator()(BIGNUM* number) const { BN_clear_free(number); }
};
using Point = std::unique_ptr<EC_POINT, Release>;
using Number = std::unique_ptr<BIGNUM, Release>;

void require(bool done) {
    if (!done) base::end_process("P-256 operation failed");
}

const EC_GROUP* curve() {
    static const EC_GROUP* const group = EC_GROUP_new_by_curve_name(NID_X9_62_prime256v1);  // never freed
    require(group != nullptr);
    return group;
}

/// Returns nullptr unless 0 < secret < the order of the group.
Number scalar_of(const Secret32& secret) {
    Number number(BN_secure_new());
    require(number && BN_bin2bn(secret.data(), static_cast<int>(secret.size()), number.get()));
    // Asks OpenSSL for its constant-time algorithms where this number is used.
    BN_set_flags(number.get(), BN_FLG_CONSTTIME);
    if (BN_is_zero(number.get()) || BN_cmp(number.get(), EC_GROUP_get0_order(curve())) >= 0) return nullptr;
    return number;
}

Point new_point() {
    Point point(EC_POINT_new(curve()));
    require(point != nullptr);
    return point;
}

}  // namespace

std::optional<P256PublicKey> p256_public_from_secret(const Secret32& secret) {
    const Number scalar = scalar_of(secret);
    if (!scalar) return std::nullopt;
    const Point point = new_point();
    P256PublicKey key;
    // The scalar is in the third argument, which multiplies the generator. p256_dh() uses the
    // fourth and fifth instead, which multiply a given point.
    require(EC_POINT_mul(curve(), point.get(), scalar.get(), nullptr, nullptr, nullptr) == 1 &&
            EC_POINT_point2oct(curve(), point.get(), POINT_CONVERSION_UNCOMPRESSED, key.data(), key.size(),
                               nullptr) == key.size());
    return key;
}

P256KeyPair p256_keygen() {
    // Draws again instead of reducing modulo the order, which would make some keys likelier than
    // others. About one draw in 2^32 is refused.
    while (true) {
        Secret32 secret;
        fill_random(secret.mutable_view());
        if (const auto key = p256_public_from_secret(secret)) return {secret, *key};
    }
}

std::optional<Secret32> p256_dh(const Secret32& own, ByteView peer) {
    const Number scalar = scalar_of(own);
    const Point theirs = new_point();
    // The size is compared first, so that peer[0] exists. The check of the first byte also
    // excludes the hybrid format, which has the same length. EC_POINT_oct2point() refuses
    // coordinates that aren't on the curve.
    if (!scalar || peer.size() != std::tuple_size_v<P256PublicKey> ||
        peer[0] != POINT_CONVERSION_UNCOMPRESSED ||
        EC_POINT_oct2point(curve(), theirs.get(), peer.data(), peer.size(), nullptr) != 1) {
        return std::nullopt;
    }
    const Point shared = new_point();
    const Number x(BN_secure_new());
    Secret32 secret;
    // Pads X with leading zeros to 32 bytes. Without the padding, a small X would give a shorter
    // number and shift the secret.
    require(x && EC_POINT_mul(curve(), shared.get(), nullptr, theirs.get(), scalar.get(), nullptr) == 1 &&
            EC_POINT_get_affine_coordinates(curve(), shared.get(), x.get(), nullptr, nullptr) == 1 &&
            BN_bn2binpad(x.get(), secret.data(), static_cast<int>(secret.size())) ==
                static_cast<int>(secret.size()));
    return secret;
}

}  // namespace quillomar::crypto
