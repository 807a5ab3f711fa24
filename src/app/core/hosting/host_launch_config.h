#pragma once

#include <string>
#include <utility>
#include <vector>

#include "app/core/hosting/host_helper.h"
#include "client/bridge/account_records.h"

namespace quillomar::app {

/// What the daemon's environment says of the account that it belongs to. Without all of it there is no
/// service: it would trust nobody, or the wrong ones.
HostResult<std::vector<std::pair<std::string, std::string>>> build_host_launch_config(
    const client::bridge::AccountSession& session);

/// The keys that sign the account's list of trusted controllers, with commas between them.
HostResult<std::string> snapshot_verify_keys(std::string_view built_in);

}  // namespace quillomar::app
