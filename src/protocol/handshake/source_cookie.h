#pragma once

#include <cstdint>
#include <optional>

#include "base/bytes.h"
#include "base/socket_address.h"
#include "crypto/suite.h"
#include "protocol/handshake/handshake_records.h"

namespace quillomar::protocol {

/// The cookie that a host hands out before it does any work for a stranger. Only who receives at the address
/// can send it back. The host keeps nothing of it: the cookie carries all it needs, under a key of the host's
/// own.
struct SourceCookie {
    std::uint8_t key_id = 0;
    std::uint32_t minute = 0;  ///< of issue, since the Unix epoch
    std::uint64_t connection_id = 0;
    base::IpAddress address = base::IpAddress::v4(0, 0, 0, 0);
    CandidateNonce candidate_nonce{};
    RetryNonce retry_nonce{};

    Bytes encode(const crypto::Secret32& key) const;
    /// The fields alone, unless the cookie is malformed; is_encoded_as() tells whether they are the host's
    /// own.
    static std::optional<SourceCookie> decode(ByteView cookie);
    /// True when `cookie` is what this key makes of these fields. Compares in constant time.
    bool is_encoded_as(ByteView cookie, const crypto::Secret32& key) const;

    DEBUG_FIELDS(SourceCookie, key_id, minute, connection_id, address, candidate_nonce, retry_nonce)
};

}  // namespace quillomar::protocol
