#pragma once

#include <deque>

#include "pop/serve/control_context.h"
#include "pop/serve/rendezvous_table.h"
#include "pop/tally.h"

namespace quillomar::pop {

/// What the control loop knows of a host beside its route.
struct RegisteredHost {
    std::string host_id;
    crypto::Ed25519PublicKey key{};
    std::optional<base::SocketAddress> echoed;  ///< what the host was told of its address
    std::optional<base::SocketAddress> live;    ///< where it has received that
    std::optional<base::SocketAddress> lan;     ///< how others in its network reach it
    std::uint64_t keepalive_us = 0;             ///< the time of its last keepalive
    std::optional<std::uint64_t> prefix;        ///< of its network, when it has a route

    /// Whether the log has yet to say that the host is registered from here: it registers three times a
    /// minute.
    bool is_news(const base::SocketAddress& source) const { return !prefix || echoed != source; }

    // What the log has said of a host without a route, and needn't repeat.
    bool told_of_keepalives = false;
    bool told_of_admission = false;
};

/// The registered hosts: those that the relay carries frames for, and those that can only be looked for.
///
/// A host is in all tables of the server that concern it, or in none.
class RegisteredHosts : public HostPublisher {
 public:
    explicit RegisteredHosts(const ControlContext& context)
        : context_(context), rendezvous_(context.settings.growth()) {}

    RegisteredHost* find(std::uint64_t connection_id);
    /// Where the host registered from, whichever kind it is.
    std::optional<base::SocketAddress> address(std::uint64_t connection_id) const;

    /// Makes a host reachable, or refreshes it; false when there is no room for it.
    bool enter(std::uint64_t connection_id, const protocol::HostRegistration& registration,
               AttachRegime regime, const base::SocketAddress& source, Instant now);
    /// Lets controllers look for a host that nobody vouches for yet.
    void enter_for_rendezvous(std::uint64_t connection_id, const protocol::HostRegistration& registration,
                              const base::SocketAddress& source, Instant now);
    /// Tells a host which address the relay sees, in a frame with this sequence number.
    bool send_echo(std::uint64_t connection_id, const base::SocketAddress& observed, std::uint64_t sequence);

    // HostPublisher

    bool published(std::uint64_t connection_id) const override {
        return context_.bindings.published(connection_id);
    }
    bool publish(const AdmissionRequest& request, AdmittedSnapshot snapshot, Instant now) override;
    void depublish(std::uint64_t connection_id) override;

    void prune_expired(Instant now);

 private:
    bool enter_route(std::uint64_t connection_id, const base::SocketAddress& source, Instant now);
    bool make_room();
    void note_unproven(std::uint64_t connection_id);
    RegisteredHost& record(std::uint64_t connection_id, const protocol::HostRegistration& registration);

    const ControlContext& context_;
    std::unordered_map<std::uint64_t, RegisteredHost, KeyedHash> hosts_;
    RendezvousTable rendezvous_;
    Tally<std::uint64_t> routed_;         // the hosts of each network that have a route
    std::deque<std::uint64_t> unproven_;  // hosts that may never have received anything, the oldest first
};

}  // namespace quillomar::pop
