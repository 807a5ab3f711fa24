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

/// Who may control this host, as its state says at one moment.
struct HostTrust {
    TrustedControllerSet controllers;
    EffectiveHostAuth auth;
    std::optional<std::string_view> enrollment_refusal;  ///< why nobody may at all

    static std::expected<HostTrust, std::string> load();

    /// The error is a text: this host is in no account, so nobody may control it.
    Outcome<std::string> check_enrolled() const;
    bool accepts_passwords() const { return !enrollment_refusal && auth.accepts_passwords(); }
    /// The keys that may control this very host.
    std::vector<crypto::Ed25519PublicKey> keys_for(std::string_view host_id) const;
};

using TrustLookup = std::function<std::expected<HostTrust, std::string>()>;

/// Loads the trust at most once a second, and otherwise gives what was there: strangers can ask as often as
/// they like, and each time it reads files and has something to log. Any thread may call it.
TrustLookup recent_trust();

}  // namespace quillomar::host
