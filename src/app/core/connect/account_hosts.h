#pragma once

#include "app/core/account/api_error.h"
#include "app/core/connect/connect_target.h"

/// What the account service replies about the account's hosts.
namespace quillomar::app {

/// To GET /api/me/hosts.
ApiResult<std::vector<PortalHostRecord>> read_account_hosts(const ApiResult<std::string>& reply);
/// To a question about one of them.
ApiResult<PortalHostRecord> read_account_host(const ApiResult<std::string>& reply);

}  // namespace quillomar::app
