#pragma once

#include <string>
#include <variant>
#include <vector>

#include "crypto/suite.h"

/// What the registration of a host lets controllers do that come over TCP.
namespace quillomar::pop {

/// Whom the account's trust snapshot lets reach the host, and until when.
struct AdmittedSnapshot {
    struct Controller {
        crypto::Ed25519PublicKey key{};
        std::vector<std::string> allowed_host_ids;
        bool all_hosts = false;

        bool reaches(std::string_view host_id) const;
    };
    struct DeviceGrant : Controller {
        std::uint64_t not_after_ms = 0;
    };

    std::string account_id;
    std::vector<Controller> governance_controllers;
    std::vector<DeviceGrant> device_grants;
    std::uint64_t issued_at_ms = 0;
    std::uint64_t expires_at_ms = 0;
};

/// Why the controller may not reach the host at this moment of the wall clock; empty when it may.
std::string_view authorize_controller(const AdmittedSnapshot& snapshot,
                                      const crypto::Ed25519PublicKey& controller, std::string_view host_id,
                                      std::uint64_t now_ms);

/// The host named its controllers itself (registrations 2 and 3): who isn't among them is let through as an
/// unknown one, and the host decides.
struct TrustedControllers {
    std::vector<crypto::Ed25519PublicKey> keys;
};
/// The host isn't admitted, or not yet (registration 5): no controller comes over TCP.
struct RendezvousOnly {};

/// Only a host with an AdmittedSnapshot counts as published by an admission.
using AttachRegime = std::variant<TrustedControllers, RendezvousOnly, AdmittedSnapshot>;

/// A short fingerprint of the controllers that a regime names, for reports: 16 hexadecimal digits.
std::string authorized_set_sha16(const AttachRegime& regime);

}  // namespace quillomar::pop
