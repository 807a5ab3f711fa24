#pragma once

#include <memory>
#include <variant>

#include "base/clock.h"
#include "pop/attach_regime.h"
#include "protocol/relay/admission_material.h"
#include "protocol/relay/relay_registration.h"

namespace quillomar::pop {

/// Whom the trust reader hasn't admitted by then has to ask again.
constexpr std::uint64_t kAdmissionDeadlineMs = 8'000;

/// A host that asks to be published, with what its account signed for it.
struct AdmissionRequest {
    std::uint64_t connection_id = 0;
    base::SocketAddress source;
    std::variant<protocol::RelayRegistrationV4, protocol::RegistrationV5> registration;
    std::shared_ptr<const protocol::AdmissionMaterial> material;  ///< of version 5: pushed before

    const protocol::HostRegistration& host() const {
        return std::visit([](const auto& any) -> const protocol::HostRegistration& { return any; },
                          registration);
    }
    std::string_view version() const { return registration.index() == 0 ? "v4" : "v5"; }
};

enum class QueryRefusal { RateLimited, PendingFull, WorkerQueueFull };
DEBUG_ENUM(QueryRefusal, RateLimited, PendingFull, WorkerQueueFull)

/// How the verdicts of an admission reach the tables of registered hosts.
class HostPublisher {
 public:
    virtual ~HostPublisher() = default;
    virtual bool published(std::uint64_t connection_id) const = 0;
    /// Makes the host reachable, with the log line for it; false when there is no room.
    virtual bool publish(const AdmissionRequest& request, AdmittedSnapshot snapshot, Instant now) = 0;
    /// Removes everything that the relay knows of the host.
    virtual void depublish(std::uint64_t connection_id) = 0;
};

/// Asks the account's trust reader about hosts. This class is for a relay without one.
///
/// Called on the control loop's thread only.
class Admission {
 public:
    virtual ~Admission() = default;

    virtual bool enabled() const { return false; }
    /// The answer comes with apply_verdicts(), unless it is known already.
    virtual std::optional<QueryRefusal> ask(AdmissionRequest&&, HostPublisher&, Instant) {
        return QueryRefusal::RateLimited;
    }
    /// Applies what has been answered, and depublishes whom nobody admitted for too long. Called at least
    /// once a second.
    virtual void apply_verdicts(HostPublisher&, Instant) {}
    /// True once after each denial that the host hasn't been told yet.
    virtual bool take_denial(std::uint64_t /*connection_id*/, Instant) { return false; }
};

/// Takes the admission material that hosts show over their TCP legs before they register with it, from any
/// thread.
class MaterialIntake {
 public:
    /// Who pushes: the host's key is the one that it registered with, the challenge that of its leg.
    struct Leg {
        std::uint64_t connection_id = 0;
        std::string host_id;
        crypto::Ed25519PublicKey host_key{};
        protocol::Nonce32 challenge{};
    };
    struct Answer {
        bool cached = false;
        std::string summary;  ///< for the log; empty when the host has only brought the newest again
    };

    virtual ~MaterialIntake() = default;
    /// An error ends the leg, and the host gets no answer. Nothing of the push has been checked yet.
    virtual std::expected<Answer, std::string> take(const Leg& leg,
                                                    const protocol::AdmissionMaterialPush& push,
                                                    protocol::AdmissionMaterial&& material, Instant now) = 0;
};

}  // namespace quillomar::pop
