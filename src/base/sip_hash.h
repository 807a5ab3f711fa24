#pragma once

#include <cstdint>

#include "base/bytes.h"

namespace quillomar::base {

/// SipHash-1-3 with a key of zeros: a fast fingerprint, no protection against whoever seeks collisions.
std::uint64_t sip_hash_13(ByteView bytes);

}  // namespace quillomar::base
