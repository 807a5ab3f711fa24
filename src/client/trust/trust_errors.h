#pragma once

#include "client/account/account_error.h"
#include "client/trust/trust_records.h"
#include "transport/connection_signer.h"

/// Converts errors that concern trust and the controller key for the user interface.
namespace quillomar::client {

inline std::unexpected<TrustBridgeErrorInfo> trust_error(std::string code, std::string message) {
    return fail(TrustBridgeErrorInfo{std::move(code), std::move(message)});
}
/// Converts an error of the account service.
std::unexpected<TrustBridgeErrorInfo> account_failure(const AccountError& error);

TrustBridgeErrorInfo from_controller_key_error(transport::ControllerKeyCustodyError error);
/// Returns the code that connect calls report for this error.
std::string_view connect_code_of(transport::ControllerKeyCustodyError error);

}  // namespace quillomar::client
