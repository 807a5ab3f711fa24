#pragma once

#include <expected>
#include <optional>
#include <string>

#include "transport/identity.h"

namespace quillomar::host {

/// Loads this computer's identity from `host.key`, or creates it if the file provably doesn't exist. In all
/// other cases it fails, because the owner's account wouldn't recognize a host with a new key. Errors are
/// messages for the user.
std::expected<transport::DeviceIdentity, std::string> load_host_identity();

/// The parts of the identity that are compared with the host's enrolment.
struct LoadedHostIdentity {
    std::string host_id;
    crypto::Ed25519PublicKey public_key;
};

/// Returns the result of the last successful load_host_identity() in this process.
std::optional<LoadedHostIdentity> loaded_host_identity();

}  // namespace quillomar::host
