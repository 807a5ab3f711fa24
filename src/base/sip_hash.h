#pragma once

#include <cstdint>

#include "base/bytes.h"

namespace quillomar::base {

/// The secret key of the hash.
struct SipKey {
    std::uint64_t first = 0;
    std::uint64_t second = 0;
};

/// SipHash-1-3. With the default key, it is a fast hash, but doesn't protect against deliberate collisions.
std::uint64_t sip_hash_13(ByteView bytes, SipKey key = {});

}  // namespace quillomar::base
