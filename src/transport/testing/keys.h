#pragma once

#include "crypto/identifiers.h"
#include "transport/channel_cipher.h"
#include "transport/identity.h"

/// Keys that are the same in every test run.
namespace quillomar::testing {

inline crypto::Secret32 seed(std::uint8_t fill) {
    std::array<std::uint8_t, 32> bytes;
    bytes.fill(fill);
    return crypto::Secret32(bytes);
}

inline transport::DeviceIdentity identity_of(const crypto::Secret32& secret) {
    const auto public_key = crypto::default_suite().ed25519_public_from_secret(secret);
    return {crypto::derive_device_id_hex(public_key), {}, secret, public_key};
}

/// Returns a cipher of a running session. All ciphers of the same direction have the same keys.
inline transport::ChannelCipher session(transport::Direction direction) {
    return transport::ChannelCipher::derive({}, seed(7), seed(7), direction).value();
}

}  // namespace quillomar::testing
