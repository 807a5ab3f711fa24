#pragma once

#include "client/trust/kept_records.h"

/// This computer's controller key from its making to its end. Whatever replaces or changes it makes all key
/// sessions end. What waits for the key store runs without a lock.
namespace quillomar::client {

/// Makes a new key; one that the same account had is replaced.
std::expected<ControllerKeySummary, TrustBridgeErrorInfo> trust_generate_controller_key(
    const std::string& account_id, const std::string& device_label);

struct ReplacedControllerKey {
    ControllerKeySummary summary;
    std::optional<std::string> stale_backup_path;  ///< a copy of the trust state with the old key
};
/// Replaces a key that can't be opened any more, whosever it was.
std::expected<ReplacedControllerKey, TrustBridgeErrorInfo> replace_unusable_controller_key(
    const std::string& account_id, const std::string& device_label);

/// Seals the key anew under a new key of the key store. It stays the same to everybody else.
std::expected<ControllerKeySummary, TrustBridgeErrorInfo> trust_migrate_controller_key_to_session_custody();

}  // namespace quillomar::client
