#pragma once

#include <optional>
#include <string>

#include "base/socket_address.h"

namespace quillomar::host {

/// A refused password or one-time code.
struct AuthRefusal {
    std::uint32_t failures = 0;
    /// std::nullopt if the peer was only refused, not locked out
    std::optional<std::uint64_t> locked_out_ms = {};
};

/// Reports the refusal to QUILLOMAR_HOST_AUTH_AUDIT_URL, if it is set. Blocks for up to 750 ms.
void audit_host_auth(const std::string& host_id, const base::IpAddress& peer, ByteView controller_key,
                     const AuthRefusal& refusal);

}  // namespace quillomar::host
