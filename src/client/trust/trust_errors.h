#pragma once

#include "client/account/account_error.h"
#include "client/trust/kept_records.h"
#include "transport/connection_signer.h"

/// How everything that fails about trust and the controller key is told.
namespace quillomar::client {

inline std::unexpected<TrustBridgeErrorInfo> trust_error(std::string code, std::string message) {
    return fail(TrustBridgeErrorInfo{std::move(code), std::move(message)});
}
/// For what has asked the account service.
std::unexpected<TrustBridgeErrorInfo> account_failure(const AccountError& error);

TrustBridgeErrorInfo from_controller_key_error(transport::ControllerKeyCustodyError error);
/// Its code where connecting has failed for it.
std::string_view connect_code_of(transport::ControllerKeyCustodyError error);

}  // namespace quillomar::client
