#pragma once

#include <deque>

#include "pop/server/control_context.h"
#include "pop/server/rendezvous_table.h"
#include "pop/tally.h"

namespace quillomar::pop {

/// The control loop's data about a host, except for its route.
struct RegisteredHost {
    std::string host_id;
    crypto::Ed25519PublicKey key{};
    std::optional<base::SocketAddress> echoed;  ///< address that was reported to the host
    std::optional<base::SocketAddress> live;    ///< address at which the host has received that report
    std::optional<base::SocketAddress> lan;     ///< address in the host's local network
    std::uint64_t keepalive_us = 0;             ///< timestamp of the last keepalive
    std::optional<std::uint64_t> prefix;  ///< prefix of the host's network; std::nullopt without a route

    /// Returns true if the log hasn't reported this address for the host yet. Hosts register three times per
    /// minute, and repeated registrations aren't logged.
    bool should_log(const base::SocketAddress& source) const { return !prefix || echoed != source; }

    // Messages that were already logged for a host without a route
    bool keepalive_failure_logged = false;
    bool admission_logged = false;
};

/// The registered hosts: those for which the relay forwards frames, and those that are only known for
/// rendezvous.
///
/// Keeps all tables of the server that refer to hosts consistent.
class RegisteredHosts : public HostPublisher {
 public:
    explicit RegisteredHosts(const ControlContext& context)
        : context_(context), rendezvous_(context.settings.growth()) {}

    RegisteredHost* find(std::uint64_t connection_id);
    /// Returns the address from which the host has registered, with or without a route.
    std::optional<base::SocketAddress> address(std::uint64_t connection_id) const;

    /// Adds a host with a route, or refreshes it. Returns false if the table is full.
    bool enter(std::uint64_t connection_id, const protocol::HostRegistration& registration,
               AttachRegime regime, const base::SocketAddress& source, Instant now);
    /// Adds a host that isn't admitted yet, so that controllers can request its address.
    void enter_for_rendezvous(std::uint64_t connection_id, const protocol::HostRegistration& registration,
                              const base::SocketAddress& source, Instant now);
    /// Reports to a host the address that the relay sees, in a frame with this sequence number.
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
    Tally<std::uint64_t> routed_;         // number of hosts with a route, per network
    std::deque<std::uint64_t> unproven_;  // hosts whose address isn't proven, oldest first
};

}  // namespace quillomar::pop
