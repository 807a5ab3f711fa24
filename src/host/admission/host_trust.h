#pragma once

#include <expected>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"
#include "host/passwords/host_auth.h"
#include "host/trust/trusted_controllers.h"

namespace quillomar::host {

/// The rules for who may control this host, loaded from its stored state.
struct HostTrust {
    TrustedControllerSet controllers;
    EffectiveHostAuth auth;
    std::optional<std::string_view> enrollment_refusal;  ///< why no controller may connect at all

    static std::expected<HostTrust, std::string> load();

    /// Returns an error for the log if this host belongs to no account. No controller may connect then.
    Outcome<std::string> check_enrolled() const;
    bool accepts_passwords() const { return !enrollment_refusal && auth.accepts_passwords(); }
    /// Returns the keys that may control the host with this id.
    std::vector<crypto::Ed25519PublicKey> keys_for(std::string_view host_id) const;
};

using TrustLookup = std::function<std::expected<HostTrust, std::string>()>;

/// Returns a function that loads the trust at most once per second, and returns the cached result otherwise.
/// Loading reads files and may write to the log, and unauthenticated peers can trigger it at any rate.
/// Thread-safe.
TrustLookup cached_trust_lookup();

}  // namespace quillomar::host
