#pragma once

#include "base/bytes.h"
#include "crypto/suite.h"

namespace quillomar::testing {

/// Returns a different public key for each number.
inline crypto::Ed25519PublicKey numbered_host(std::uint64_t number) {
    crypto::Ed25519PublicKey key{};
    base::put_big_endian(key.data(), number);
    return key;
}

}  // namespace quillomar::testing
