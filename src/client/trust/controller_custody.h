#pragma once

#include <memory>

#include "base/result.h"
#include "client/keys/controller_key.h"
#include "client/trust/kept_records.h"

/// The gate that every call which signs with the controller key passes.
namespace quillomar::client {

using LoadedCustody = std::unique_ptr<const ControllerKeyCustody>;

/// The number of a key session, as the UI has got it, while it is the current one.
std::expected<std::uint64_t, TrustBridgeErrorInfo> current_key_session(std::int64_t session);

/// Fails on a computer without a key store that works.
Outcome<TrustBridgeErrorInfo> require_controller_hardware();

/// The stored controller key, for one operation; null when there is none. The codes are those of connecting.
std::expected<LoadedCustody, TrustBridgeErrorInfo> load_connection_controller_custody(
    const std::optional<std::string>& expected_account, std::uint64_t session);

/// The same to sign a change of the account's controllers; there must be a key. The codes are those of trust.
std::expected<LoadedCustody, TrustBridgeErrorInfo> load_controller_custody_for_export(
    const std::string& account_id, std::uint64_t session);

ControllerKeySummary summary_of(const LocalControllerKeyRecord& record);
std::expected<StoredControllerKey, TrustBridgeErrorInfo> stored_key_of(const ControllerKeySummary& summary,
                                                                       const Bytes& sealed_blob);

}  // namespace quillomar::client
