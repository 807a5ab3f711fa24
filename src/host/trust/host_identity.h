#pragma once

#include <expected>
#include <optional>
#include <string>

#include "transport/identity.h"

namespace quillomar::host {

/// This computer's identity, from `host.key`. A new key would be a new host that its owner's account doesn't
/// know, so one is made only when there is provably none. The error is a text for the reader.
std::expected<transport::DeviceIdentity, std::string> load_host_identity();

/// What admission compares with the host's enrollment.
struct LoadedHostIdentity {
    std::string host_id;
    crypto::Ed25519PublicKey public_key;
};

/// Of the last successful load_host_identity() in this process.
std::optional<LoadedHostIdentity> loaded_host_identity();

}  // namespace quillomar::host
