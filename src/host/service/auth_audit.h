#pragma once

#include <optional>
#include <string>

#include "base/socket_address.h"

namespace quillomar::host {

/// A refused password or one-time code.
struct AuthRefusal {
    std::uint32_t failures = 0;
    std::optional<std::uint64_t> locked_out_ms = {};  ///< nothing: only denied
};

/// Reports it to whoever QUILLOMAR_HOST_AUTH_AUDIT_URL names, if anybody. Waits for 750 ms at most.
void audit_host_auth(const std::string& host_id, const base::IpAddress& peer, ByteView controller_key,
                     const AuthRefusal& refusal);

}  // namespace quillomar::host
