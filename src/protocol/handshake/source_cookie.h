#pragma once

#include <cstdint>
#include <optional>

#include "base/bytes.h"
#include "base/socket_address.h"
#include "crypto/suite.h"
#include "protocol/handshake/handshake_records.h"

namespace quillomar::protocol {

/// A cookie that the host sends before it does any expensive work for an unknown peer. Only a peer that
/// receives data at its address can return it. The host stores nothing: the cookie contains all fields,
/// authenticated with a key that only the host knows.
struct SourceCookie {
    std::uint8_t key_id = 0;
    std::uint32_t minute = 0;  ///< time of creation in minutes since the Unix epoch
    std::uint64_t connection_id = 0;
    base::IpAddress address = base::IpAddress::v4(0, 0, 0, 0);
    CandidateNonce candidate_nonce{};
    RetryNonce retry_nonce{};

    Bytes encode(const crypto::Secret32& key) const;
    /// Returns the fields, or std::nullopt if the cookie is malformed. Doesn't authenticate it; call
    /// is_encoded_as().
    static std::optional<SourceCookie> decode(ByteView cookie);
    /// Returns true if encode() with this key returns `cookie`. Compares in constant time.
    bool is_encoded_as(ByteView cookie, const crypto::Secret32& key) const;

    DEBUG_FIELDS(SourceCookie, key_id, minute, connection_id, address, candidate_nonce, retry_nonce)
};

}  // namespace quillomar::protocol
