#pragma once

#include "app/core/account/api_error.h"
#include "app/core/connect/connect_target.h"

/// Reads replies of the account service about the account's hosts.
namespace quillomar::app {

/// Reads the reply to GET /api/me/hosts.
ApiResult<std::vector<PortalHostRecord>> read_account_hosts(const ApiResult<std::string>& reply);
/// Reads the reply to a request for a single host.
ApiResult<PortalHostRecord> read_account_host(const ApiResult<std::string>& reply);

}  // namespace quillomar::app
