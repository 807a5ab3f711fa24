#pragma once

#include "base/result.h"
#include "client/bridge/trust_records.h"

/// The life of this computer's controller key, as the UI steers it. What waits for the key store runs without
/// a lock.
namespace quillomar::client::bridge {

/// The key session that signing calls name; -1 when there is no such number any more.
std::int64_t trust_controller_key_session();
/// All numbers given out before are refused from now on.
void trust_forget_unlocked_controller_keys();
/// Nothing signs any more in this process.
void trust_refuse_controller_key_signing();
/// The same, and waits up to 2 seconds for signatures under way; whether they have ended.
bool trust_shutdown_controller_keys();

/// Makes a new key; one that the same account had is replaced.
std::expected<ControllerKeySummary, TrustBridgeErrorInfo> trust_generate_controller_key(
    const std::string& account_id, const std::string& device_label);

/// Replaces a key that can't be opened any more, whosever it was.
std::expected<ControllerKeyRecoveryResult, TrustBridgeErrorInfo> trust_regenerate_unusable_controller_key(
    const std::string& account_id, const std::string& device_label);

/// Seals the key anew under a new key of the key store. It stays the same to everybody else.
std::expected<ControllerKeySummary, TrustBridgeErrorInfo> trust_migrate_controller_key_to_session_custody();

}  // namespace quillomar::client::bridge
