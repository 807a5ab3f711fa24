#pragma once

#include "client/trust/trust_records.h"

/// Creates, replaces and migrates this computer's controller key. Every change ends all key sessions. No lock
/// is held while waiting for the key store.
namespace quillomar::client {

/// Creates a new key. Replaces an existing key of the same account.
std::expected<ControllerKeySummary, TrustBridgeErrorInfo> trust_generate_controller_key(
    const std::string& account_id, const std::string& device_label);

struct ReplacedControllerKey {
    ControllerKeySummary summary;
    std::optional<std::string> stale_backup_path;  ///< copy of the trust state with the old key
};
/// Replaces a key that can no longer be decrypted, even if it belongs to a different account.
std::expected<ReplacedControllerKey, TrustBridgeErrorInfo> replace_unusable_controller_key(
    const std::string& account_id, const std::string& device_label);

/// Encrypts the controller key again, with a new key of the key store. The controller key itself doesn't
/// change.
std::expected<ControllerKeySummary, TrustBridgeErrorInfo> trust_migrate_controller_key_to_session_custody();

}  // namespace quillomar::client
