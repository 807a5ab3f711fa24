#pragma once

#include "app/core/account/api_error.h"
#include "app/core/connect/connect_target.h"

namespace quillomar::app {

struct AccountHosts {
    std::optional<std::vector<PortalHostRecord>> items;
    JSON_RECORD(AccountHosts, items)
};

/// The account's hosts in the reply to GET /api/me/hosts.
inline ApiResult<std::vector<PortalHostRecord>> read_account_hosts(const ApiResult<std::string>& reply) {
    TRY(AccountHosts hosts, read_reply<AccountHosts>(reply));
    return std::move(hosts.items).value_or(std::vector<PortalHostRecord>());
}

}  // namespace quillomar::app
