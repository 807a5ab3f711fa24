#pragma once

#include <expected>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

#include "host/records.h"

/// How this host admits controllers that the account doesn't list.
namespace quillomar::host {

/// What `host_auth.json` and the environment amount to.
struct EffectiveHostAuth {
    HostAuthMode mode = HostAuthMode::AccountTrust;
    std::optional<std::string> password_phc;
    std::string_view source = "default";  ///< or "file", "env", "invalid-file"

    /// Whether a controller without a trusted key may go on to show a password or a one-time code.
    bool accepts_passwords() const {
        return mode == HostAuthMode::OneTime || (mode == HostAuthMode::PermanentPassword && password_phc);
    }
};

/// Never fails: with anything wrong, only trusted keys are admitted, and standard error says why.
EffectiveHostAuth load_host_auth_config();
EffectiveHostAuth read_host_auth_file(const std::filesystem::path& path);

std::expected<std::filesystem::path, std::string> host_auth_path();

}  // namespace quillomar::host
