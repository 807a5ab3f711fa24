#pragma once

#include <cstdint>

#include "base/bytes.h"

namespace quillomar::base {

/// Two numbers that nobody else knows.
struct SipKey {
    std::uint64_t first = 0;
    std::uint64_t second = 0;
};

/// SipHash-1-3. With the key of zeros it is a fast fingerprint, no protection against whoever seeks
/// collisions.
std::uint64_t sip_hash_13(ByteView bytes, SipKey key = {});

}  // namespace quillomar::base
