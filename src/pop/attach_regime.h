#pragma once

#include <string>
#include <variant>
#include <vector>

#include "crypto/suite.h"

/// The rules for controllers that connect to a host over TCP. They result from the host's registration.
namespace quillomar::pop {

/// The controllers that may control the host according to the account's trust snapshot, and its validity
/// period.
struct AdmittedSnapshot {
    struct Controller {
        crypto::Ed25519PublicKey key{};
        std::vector<std::string> allowed_host_ids;
        bool all_hosts = false;

        bool may_control(std::string_view host_id) const;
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

/// Returns the reason why the controller may not control the host at this time, or an empty string if it may.
std::string_view authorize_controller(const AdmittedSnapshot& snapshot,
                                      const crypto::Ed25519PublicKey& controller, std::string_view host_id,
                                      std::uint64_t now_ms);

/// The host has listed its controllers itself (registration versions 2 and 3). Other controllers are
/// forwarded as unknown, and the host decides.
struct TrustedControllers {
    std::vector<crypto::Ed25519PublicKey> keys;
};
/// The host isn't admitted, or not yet (registration version 5). Controllers can't connect over TCP.
struct RendezvousOnly {};

/// A host with an AdmittedSnapshot is called "published": the trust reader has admitted it.
using AttachRegime = std::variant<TrustedControllers, RendezvousOnly, AdmittedSnapshot>;

/// Returns a short hash of the listed controllers for reports: 16 hexadecimal digits.
std::string authorized_set_sha16(const AttachRegime& regime);

}  // namespace quillomar::pop
