#pragma once

#include "host/admission/host_admission.h"
#include "host/relays/registration_preparation.h"

/// Connects this host to its owner's account, as configured in the environment. Missing settings are logged,
/// and the feature that needs them is left out.
namespace quillomar::host {

/// Starts the threads that report the host's presence and synchronize the trusted controllers. They run until
/// they are destroyed.
std::vector<base::Thread> start_account_threads(const std::shared_ptr<const transport::DeviceIdentity>& host,
                                                const std::shared_ptr<HostAdmission>& admission);

/// Returns the function that fetches the account's admission material for registrations. If the account isn't
/// configured, the function returns the reason.
RegistrationPreparation::FetchMaterial admission_source(
    const std::shared_ptr<const transport::DeviceIdentity>& host);

}  // namespace quillomar::host
