#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "base/clock.h"
#include "host/admission/host_admission.h"

/// What the environment sets for the daemon. Each call reads it anew.
namespace quillomar::host {

/// True when the host neither registers nor admits anybody, for a look at everything else.
bool v4_registration_off();
/// Where the account service is, without a slash at the end.
std::optional<std::string> backend_api_base();
/// The account under which the host reports itself.
std::optional<std::string> presence_account_id();

Duration presence_interval();
Duration presence_timeout();
Duration trust_sync_interval();

/// The one place for a controller, of this process. Made on first use.
std::shared_ptr<HostAdmission> host_admission();

/// Whether the trust worker can start. If not, records the issue and logs it.
bool trust_sync_preflight();
/// The number of the account, for the trust worker; without one its id, with a warning.
std::string trust_account_number();

}  // namespace quillomar::host
