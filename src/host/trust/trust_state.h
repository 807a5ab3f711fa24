#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

/// The host's current standing with its account, for status output. Thread-safe.
namespace quillomar::host {

/// Sets the reason why the host admits no controllers, or can't get the trusted controllers from the account
/// service. The reason is a code such as "config_missing_account_id".
void record_config_issue(std::optional<std::string_view> code);
std::optional<std::string_view> config_issue();

/// The result of the last synchronization with the account's trust snapshot.
struct TrustSyncStatus {
    bool verified = false;
    std::uint64_t epoch = 0;
    std::uint64_t updated_at_ms = 0;
};
void record_trust_status(const TrustSyncStatus& status);
TrustSyncStatus trust_status();

}  // namespace quillomar::host
