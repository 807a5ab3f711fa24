#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "base/clock.h"
#include "host/admission/host_admission.h"

/// The daemon's settings from the environment. Each call reads the environment again.
namespace quillomar::host {

/// Returns true if the host neither registers nor admits controllers. For diagnosing everything else.
bool v4_registration_off();
/// Returns the URL of the account service, without a trailing slash.
std::optional<std::string> backend_api_base();
/// Returns the id of the account to which the host reports its presence.
std::optional<std::string> presence_account_id();

Duration presence_interval();
Duration presence_timeout();
Duration trust_sync_interval();

/// Returns the process-wide HostAdmission. The first call creates it.
std::shared_ptr<HostAdmission> host_admission();

/// Returns true if the trust worker can start. Otherwise records and logs the reason.
bool trust_sync_preflight();
/// Returns the account number for the trust worker. If it isn't configured, logs a warning and returns the
/// account id.
std::string trust_account_number();

}  // namespace quillomar::host
