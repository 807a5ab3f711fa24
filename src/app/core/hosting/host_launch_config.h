#pragma once

#include <string>
#include <utility>
#include <vector>

#include "app/core/hosting/host_helper.h"
#include "client/bridge/account_records.h"

namespace quillomar::app {

/// Returns the daemon's environment variables for the account that it belongs to. Returns an error if any of
/// them is unknown, because the daemon would then trust no controller, or the wrong ones.
HostResult<std::vector<std::pair<std::string, std::string>>> build_host_launch_config(
    const client::bridge::AccountSession& session);

/// Returns the keys that sign the account's list of trusted controllers, separated by commas.
HostResult<std::string> snapshot_verify_keys(std::string_view built_in);

}  // namespace quillomar::app
