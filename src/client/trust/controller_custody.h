#pragma once

#include <memory>

#include "base/result.h"
#include "client/keys/controller_key.h"
#include "client/trust/trust_records.h"

/// Loads the controller key for signing. All calls that sign with it use these functions.
namespace quillomar::client {

using LoadedCustody = std::unique_ptr<const ControllerKeyCustody>;

/// Converts the key session that the user interface has passed. Returns an error if it isn't the current one.
std::expected<std::uint64_t, TrustBridgeErrorInfo> current_key_session(std::int64_t session);

/// Returns an error if this computer has no working key store.
Outcome<TrustBridgeErrorInfo> require_controller_hardware();

/// Loads the stored controller key for one operation. Returns nullptr if there is none. Errors have the codes
/// of connect calls.
std::expected<LoadedCustody, TrustBridgeErrorInfo> load_connection_controller_custody(
    const std::optional<std::string>& expected_account, std::uint64_t session);

/// Loads the key for signing a change of the account's controllers. Returns an error if there is none. Errors
/// have the codes of trust calls.
std::expected<LoadedCustody, TrustBridgeErrorInfo> load_controller_custody_for_export(
    const std::string& account_id, std::uint64_t session);

ControllerKeySummary summary_of(const LocalControllerKeyRecord& record);
std::expected<StoredControllerKey, TrustBridgeErrorInfo> stored_key_of(const ControllerKeySummary& summary,
                                                                       const Bytes& sealed_blob);

}  // namespace quillomar::client
