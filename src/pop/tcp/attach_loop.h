#pragma once

#include <functional>

#include "base/poller.h"
#include "pop/admission_port.h"
#include "pop/federation_port.h"
#include "pop/tcp/attach_checks.h"
#include "pop/tcp/pending_legs.h"
#include "pop/tcp/record_reader.h"

namespace quillomar::pop {

/// Accepts the connections of hosts and controllers, identifies them, and passes them on to the queue of
/// waiting connections or to the federation. A single thread handles all connections; none of them can block
/// it.
class AttachLoop {
 public:
    struct Dependencies {
        Federation& federation;
        MaterialIntake& materials;
        PendingLegs& pending;
        std::function<void(PendingPair)> join;  ///< receives a host and its controllers
    };
    AttachLoop(base::TcpListener listener, AttachChecks checks, std::size_t max_legs,
               Dependencies dependencies);

    void run(const std::stop_token& stop);

 private:
    /// A connection that hasn't identified itself completely yet.
    struct Attaching {
        base::TcpStream stream;
        base::IpAddress source;
        TcpConnSlot slot;
        Instant arrived;
        Instant deadline;
        RecordReader reader = {};
        std::optional<IssuedChallenge> challenge = {};
        std::optional<AcceptedAttach> host = {};  ///< host whose admission documents haven't arrived yet
        std::optional<protocol::AdmissionMaterialPush> push = {};
    };
    /// The next step for a connection.
    enum class Step { Wait, Continue, Done };
    using Advance = std::expected<Step, std::string>;

    void accept(Instant now);
    void add(base::TcpListener::Accepted accepted, Instant now);
    void make_room();
    void read(std::uint64_t token, Instant now);
    void remove(std::uint64_t token);
    void check_timers(Instant now);

    static std::string read_error(const Attaching& connection, std::string_view error);
    Advance advance(Attaching& connection, Instant now);
    Advance answer_challenge_request(Attaching& connection, const protocol::Frame& frame, Instant now);
    Advance receive_material(Attaching& connection, Instant now);
    Advance enter_leg(Attaching& connection, const AcceptedAttach& accepted, Instant now);
    void enter_federated(Attaching& connection, const protocol::Frame& frame);
    TcpConnSlot leg_slot(ConnectionPool& pool, const base::IpAddress& source, bool vouched_for);

    const base::TcpListener listener_;
    AttachChecks checks_;
    const Dependencies dependencies_;
    const bool tunnel_enabled_;

    ConnectionPool attaching_slots_;
    ConnectionPool leg_slots_;
    ConnectionPool rendezvous_slots_;

    base::Waker waker_;
    base::Poller poller_;
    std::map<std::uint64_t, Attaching> attaching_;  // oldest first
    std::uint64_t next_token_;
    Instant accept_again_;
    Instant last_check_;
    Instant last_expiry_check_;
};

}  // namespace quillomar::pop
