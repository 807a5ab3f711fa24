#pragma once

#include <array>
#include <optional>

#include "crypto/suite.h"

/// Key agreement on the curve P-256, which hardware key stores support.
namespace quillomar::crypto {

/// Uncompressed format: 0x04, X, Y.
using P256PublicKey = std::array<std::uint8_t, 65>;

struct P256KeyPair {
    Secret32 secret;
    P256PublicKey public_key{};
};
P256KeyPair p256_keygen();
/// Returns std::nullopt if `secret` isn't a valid private key.
std::optional<P256PublicKey> p256_public_from_secret(const Secret32& secret);

/// Returns the X coordinate of the shared point, or std::nullopt if the peer's key isn't an uncompressed
/// point of the curve.
std::optional<Secret32> p256_dh(const Secret32& own, ByteView peer);

}  // namespace quillomar::crypto
