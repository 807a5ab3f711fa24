#pragma once

#include "client/account/account_error.h"
#include "client/bridge/account_records.h"
#include "client/bridge/connect_records.h"
#include "transport/connect_error.h"

/// Converts the library's errors to those of the user interface, which identifies them by their codes.
namespace quillomar::client::bridge {

AccountErrorInfo from_core(const AccountError& error);
ConnectErrorInfo from_connect_error(const transport::ConnectError& error);

inline std::unexpected<ConnectErrorInfo> invalid_params(std::string message,
                                                        std::string code = "invalid_params") {
    return fail(ConnectErrorInfo{ConnectErrorKind::InvalidParams, std::move(code), std::move(message)});
}

}  // namespace quillomar::client::bridge
