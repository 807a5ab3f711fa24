#pragma once

#include <expected>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

#include "base/json_record.h"

/// Settings for controllers that aren't listed in the host's account.
namespace quillomar::host {

/// Determines how controllers that aren't listed in the host's account can authenticate themselves.
enum class HostAuthMode { PermanentPassword, OneTime, AccountTrust };
constexpr auto json_texts(HostAuthMode) {
    return std::to_array<base::JsonText<HostAuthMode>>({
        {"permanent_password", HostAuthMode::PermanentPassword},
        {"one_time", HostAuthMode::OneTime},
        {"account_trust", HostAuthMode::AccountTrust},
    });
}

/// `host_auth.json`
struct HostAuthConfig {
    std::uint32_t version;
    HostAuthMode mode;
    std::optional<std::string> password_phc;
    JSON_RECORD(HostAuthConfig, version, mode, password_phc)
};

/// The result of combining `host_auth.json` with the environment.
struct EffectiveHostAuth {
    HostAuthMode mode = HostAuthMode::AccountTrust;
    std::optional<std::string> password_phc;
    std::string_view source = "default";  ///< "default", "file", "env" or "invalid-file"

    /// Returns true if controllers without a trusted key may authenticate with a password or one-time code.
    bool accepts_passwords() const {
        return mode == HostAuthMode::OneTime || (mode == HostAuthMode::PermanentPassword && password_phc);
    }
};

/// Never fails. If the settings are invalid, logs the reason, and only trusted keys are admitted.
EffectiveHostAuth load_host_auth_config();
EffectiveHostAuth read_host_auth_file(const std::filesystem::path& path);

std::expected<std::filesystem::path, std::string> host_auth_path();

}  // namespace quillomar::host
