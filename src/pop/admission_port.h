#pragma once

#include <memory>
#include <variant>

#include "base/clock.h"
#include "pop/attach_regime.h"
#include "protocol/relay/admission_material.h"
#include "protocol/relay/relay_registration.h"

namespace quillomar::pop {

/// A host that the trust reader hasn't admitted within this time must register again.
constexpr std::uint64_t kAdmissionDeadlineMs = 8'000;

/// A host's request to be published, with the documents that its account has signed.
struct AdmissionRequest {
    std::uint64_t connection_id = 0;
    base::SocketAddress source;
    std::variant<protocol::RelayRegistrationV4, protocol::RegistrationV5> registration;
    /// for version 5: sent before the registration
    std::shared_ptr<const protocol::AdmissionMaterial> material;

    const protocol::HostRegistration& host() const {
        return std::visit([](const auto& any) -> const protocol::HostRegistration& { return any; },
                          registration);
    }
    std::string_view version() const { return registration.index() == 0 ? "v4" : "v5"; }
};

enum class QueryRefusal { RateLimited, PendingFull, WorkerQueueFull };

/// Applies the decisions of an Admission to the tables of registered hosts.
class HostPublisher {
 public:
    virtual ~HostPublisher() = default;
    virtual bool published(std::uint64_t connection_id) const = 0;
    /// Publishes the host and logs it. Returns false if the table is full.
    virtual bool publish(const AdmissionRequest& request, AdmittedSnapshot snapshot, Instant now) = 0;
    /// Removes all information about the host.
    virtual void depublish(std::uint64_t connection_id) = 0;
};

/// Queries the account's trust reader about hosts. This base class is for relays without a trust reader.
///
/// Not thread-safe. Use only on the control loop's thread.
class Admission {
 public:
    virtual ~Admission() = default;

    virtual bool enabled() const { return false; }
    /// Requests a decision. The answer follows with apply_verdicts(), unless it is known already.
    virtual std::optional<QueryRefusal> ask(AdmissionRequest&&, HostPublisher&, Instant) {
        return QueryRefusal::RateLimited;
    }
    /// Applies new answers, and removes hosts whose last admission is too old. Call it at least once per
    /// second.
    virtual void apply_verdicts(HostPublisher&, Instant) {}
    /// Returns true once for each denial that hasn't been reported to the host yet.
    virtual bool take_denial(std::uint64_t /*connection_id*/, Instant) { return false; }
};

/// Receives the admission documents that hosts send over TCP before they register with them. Thread-safe.
class MaterialIntake {
 public:
    /// The sender of a push. `host_key` is the key with which the host is registered, `challenge` the one of
    /// its TCP connection.
    struct Leg {
        std::uint64_t connection_id = 0;
        std::string host_id;
        crypto::Ed25519PublicKey host_key{};
        protocol::Nonce32 challenge{};
    };
    struct Answer {
        bool cached = false;
        std::string summary;  ///< for the log; empty if the host has only sent its newest documents again
    };

    virtual ~MaterialIntake() = default;
    /// Processes a push that hasn't been checked yet. After an error, the connection is closed without an
    /// answer.
    virtual std::expected<Answer, std::string> receive(const Leg& leg,
                                                       const protocol::AdmissionMaterialPush& push,
                                                       protocol::AdmissionMaterial&& material,
                                                       Instant now) = 0;
};

}  // namespace quillomar::pop
