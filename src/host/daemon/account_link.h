#pragma once

#include "host/admission/host_admission.h"
#include "host/relays/round_preparation.h"

/// What ties this host to its owner's account, as the environment sets it. Whatever is missing there is
/// logged, and goes without.
namespace quillomar::host {

/// Reports the host's presence and follows whom the account trusts, for as long as the threads are kept.
std::vector<base::Thread> start_account_threads(const std::shared_ptr<const transport::DeviceIdentity>& host,
                                                const std::shared_ptr<HostAdmission>& admission);

/// Where registrations get the account's word for this host, or why there is none.
RoundPreparation::FetchMaterial admission_source(
    const std::shared_ptr<const transport::DeviceIdentity>& host);

}  // namespace quillomar::host
