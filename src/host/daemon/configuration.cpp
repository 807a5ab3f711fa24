#include "host/daemon/configuration.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <limits>

#include "base/environment.h"
#include "base/strings.h"
#include "host/trust/enrollment.h"
#include "host/trust/trust_state.h"

namespace quillomar::host {
namespace {

constexpr std::uint64_t kDefaultIntervalMs = 30'000;
constexpr std::uint64_t kMinIntervalMs = 10'000;
constexpr std::uint64_t kMaxIntervalMs = std::numeric_limits<std::int64_t>::max() / 1'000'000;

constexpr std::string_view kMissingAccountNumber = "config_missing_account_number";

Duration interval_setting(const char* variable) {
    const auto setting = base::trimmed_environment(variable);
    const auto ms = setting ? base::parse_u64(*setting) : std::nullopt;
    return std::chrono::milliseconds(
        std::clamp(ms.value_or(kDefaultIntervalMs), kMinIntervalMs, kMaxIntervalMs));
}

std::optional<std::string_view> find_config_issue() {
    if (!backend_api_base()) return "config_missing_backend_api_base";
    const auto keys = account_snapshot_verify_keys();
    if (!keys) return "config_invalid_account_anchor";
    if (keys->empty()) return "config_missing_account_anchor";
    if (!presence_account_id()) return "config_missing_presence_account_id";
    if (!host_account_id()) return "config_missing_account_id";
    if (!host_account_number()) return kMissingAccountNumber;
    return std::nullopt;
}

}  // namespace

bool v4_registration_off() {
    constexpr std::array<std::string_view, 5> kOff = {"0", "no", "off", "false", "FALSE"};
    const auto setting = base::trimmed_environment("QUILLOMAR_HOST_V4_REGISTRATION");
    return setting && std::find(kOff.begin(), kOff.end(), *setting) != kOff.end();
}

std::optional<std::string> backend_api_base() {
    auto url = base::trimmed_environment("QUILLOMAR_BACKEND_API_BASE");
    while (url && url->ends_with('/')) url->pop_back();
    return url && !url->empty() ? url : std::nullopt;
}

std::optional<std::string> presence_account_id() {
    auto id = base::trimmed_environment("QUILLOMAR_HOST_PRESENCE_ACCOUNT_ID");
    return id ? id : host_account_id();
}

Duration presence_timeout() {
    const auto setting = base::trimmed_environment("QUILLOMAR_HOST_PRESENCE_TIMEOUT_MS");
    const auto ms = setting ? base::parse_u64(*setting) : std::nullopt;
    return std::chrono::milliseconds(std::clamp<std::uint64_t>(ms.value_or(1'000), 250, 10'000));
}

Duration presence_interval() { return interval_setting("QUILLOMAR_HOST_PRESENCE_INTERVAL_MS"); }
Duration trust_sync_interval() { return interval_setting("QUILLOMAR_TRUST_SYNC_INTERVAL_MS"); }

std::shared_ptr<HostAdmission> host_admission() {
    static const auto admission = std::make_shared<HostAdmission>(v4_registration_off());
    return admission;
}

bool trust_sync_preflight() {
    const auto issue = find_config_issue();
    if (!issue) return true;
    record_config_issue(issue);
    const bool observed = trust_binding_mode() == TrustBindingMode::Observe;
    fmt::print(stderr,
               "[trust-sync] NOT STARTED: {}. {} Re-enable this host from the Quillomar app to rewrite its "
               "configuration.\n",
               *issue,
               observed ? "(observe mode: enrollment enforcement disabled)"
                        : "This host admits NO controller until it can verify its enrollment.");
    return observed && *issue == kMissingAccountNumber;
}

std::string trust_account_number() {
    if (auto number = host_account_number()) return *std::move(number);
    fmt::print(
        stderr,
        "[trust] QUILLOMAR_HOST_ACCOUNT_NUMBER is not set — falling back to the account email, which ZQ-trust-snapshot-v4 can never match. This host will refuse every controller until it is re-enabled from the app, which rewrites the install-time config.\n");
    return host_account_id().value_or("");
}

}  // namespace quillomar::host
