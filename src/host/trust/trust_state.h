#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

/// What this process knows of its standing with the account, for people who ask how the host is. Any thread
/// may set and read it.
namespace quillomar::host {

/// Why the host admits nobody, or can't learn from the account service whom to trust: a code such as
/// "config_missing_account_id".
void record_config_issue(std::optional<std::string_view> code);
std::optional<std::string_view> config_issue();

/// What came of the last look at the account's trust snapshot.
struct TrustSyncStatus {
    bool verified = false;
    std::uint64_t epoch = 0;
    std::uint64_t updated_at_ms = 0;
};
void record_trust_status(const TrustSyncStatus& status);
TrustSyncStatus trust_status();

}  // namespace quillomar::host
