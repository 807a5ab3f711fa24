#pragma once

#include <memory>
#include <optional>
#include <queue>
#include <unordered_map>
#include <utility>
#include <vector>

#include "base/clock.h"
#include "base/debug_form.h"
#include "base/socket_address.h"
#include "pop/keyed_hash.h"
#include "pop/server/handshake_queue.h"
#include "pop/server/relayed_frame.h"
#include "protocol/handshake/handshake_records.h"

namespace quillomar::pop {

/// The result of routing a frame.
enum class RelayOutcome {
    Forwarded,
    UnknownConnection,  ///< no host with this connection id is registered here
    NoRoute,            ///< frame of a host without a controller
    ThirdEndpoint,      ///< from an unknown sender, or from a controller that can't be assigned now
    NoCandidateNonce    ///< a ClientHello without an identifying nonce
};

struct RelayDecision {
    RelayOutcome outcome = RelayOutcome::Forwarded;
    base::SocketAddress destination;  ///< set if the frame is forwarded
    bool of_candidate = false;        ///< sent to or by a controller that isn't assigned yet
};

/// Events in the session of a controller's address. The numbers are the reasons in reports.
enum class RelayEventKind {
    ClientConfirmed = 0,
    ClientRebind = 1,
    ClientSlotReclaimed = 4,
    AuthorizationReplaced = 5,
    PeerLeft = 7,
    PopShutdown = 8
};
struct RelayEvent {
    RelayEventKind kind;
    std::uint64_t connection_id;
    base::SocketAddress client;
    base::SocketAddress host;
    std::uint64_t bytes_host_to_client = 0;
    std::uint64_t bytes_client_to_host = 0;
};
/// Returns the reason as it appears in reports.
std::string_view close_reason(RelayEventKind kind);

/// Determines where the frames of each connection id are sent: from the host to its controller, and back.
///
/// A host is added when it registers. A controller becomes a candidate with its ClientHello, identified by
/// the nonce in it. It is assigned to the host when an answer of the host contains this nonce. So the host
/// decides, because the relay can't identify controllers. Until the host has authenticated itself to the
/// controller, the assignment is provisional.
///
/// If a host sends frames of a session before any handshake here, the relay was restarted during the session.
/// A controller that sends frames to the host is then assigned again, and remains assigned if the host
/// answers it.
class RelayTable {
 public:
    explicit RelayTable(std::size_t capacity) : capacity_(capacity) {}

    // Registrations and keepalives

    /// Adds a host, or updates its address. Returns false if the table is full.
    bool enter_host(std::uint64_t connection_id, const base::SocketAddress& address, Instant now);
    /// Confirms the host's address. Returns false if the host isn't registered, or has registered from
    /// another address.
    bool refresh_live(std::uint64_t connection_id, const base::SocketAddress& live, Instant now);
    /// Returns false if there was nothing to remove.
    bool remove(std::uint64_t connection_id);
    /// Removes expired entries. Returns the connection ids of the removed hosts.
    std::vector<std::uint64_t> prune_expired(Instant now);
    void close_all();

    struct Host {
        base::SocketAddress address;
        bool live = false;           ///< a keepalive has confirmed the address
        std::size_t candidates = 0;  ///< number of controllers that may be assigned
        bool has_client = false;     ///< a controller is assigned
    };
    std::optional<Host> host(std::uint64_t connection_id) const;
    std::size_t size() const { return hosts_.size(); }
    std::size_t sessions() const { return sessions_; }

    // Frames

    /// `verified_client` is true if the sender of a ClientHello has proved its address.
    RelayDecision route(const RelayedFrame& frame, const base::SocketAddress& source, bool verified_client,
                        Instant now);
    /// Returns the events since the last call.
    std::vector<RelayEvent> take_events() { return std::exchange(events_, {}); }

 private:
    /// Limits the number of frames of one type per second.
    struct Rate {
        Instant since;
        std::uint8_t passed = 0;

        bool take(Instant now);
    };
    struct Candidate {
        protocol::CandidateNonce nonce;
        base::SocketAddress address;
        bool verified;
        Instant staged;
        std::uint8_t moves = 0;  ///< number of times its port has changed
        Rate hellos;
        Rate cookies;
    };
    struct Client {
        base::SocketAddress address;
        Instant confirmed;
        Instant last_from_client;
        Instant last_from_host;  ///< time of the last frame from the host
        Instant ended_at;        ///< time at which either side has ended the session
        Instant answers_from;    ///< until then, the host's answers may belong to another controller
        /// the host has authenticated itself to the controller, or answers its frames
        bool accepted = false;
        Rate competing_hellos;  ///< limits how often other controllers may reach the host
        std::uint64_t bytes_to_client = 0;
        std::uint64_t bytes_to_host = 0;

        /// Returns true if the controller remains assigned when another address sends a ClientHello.
        bool keeps_slot(const base::IpAddress& other, Instant now) const;
    };
    struct Entry {
        base::SocketAddress host;
        bool live = false;
        Instant refreshed;
        Instant check;  ///< time of the next check in prune_expired()
        std::optional<Client> client;
        std::vector<Candidate> candidates;
        /// set while several controllers compete, or some of them haven't completed their handshake
        std::unique_ptr<HandshakeQueue> handshake_queue;
        bool handshake_done = false;
        Instant last_unassigned_frame;  ///< last frame of a session that had no controller
    };
    struct Check {
        Instant when;
        std::uint64_t connection_id;
        bool operator>(const Check& other) const { return when > other.when; }
    };
    using Hosts = std::unordered_map<std::uint64_t, Entry, KeyedHash>;

    RelayDecision from_host(std::uint64_t connection_id, Entry& entry, const RelayedFrame& frame,
                            Instant now);
    static RelayDecision refuse_candidate(std::vector<Candidate>& candidates, Instant now);
    RelayDecision from_unknown_sender(Entry& entry, const RelayedFrame& frame,
                                      const base::SocketAddress& source, bool verified, Instant now);
    RelayDecision from_client(Entry& entry, const RelayedFrame& frame, Instant now);
    /// Returns true if the sender's session has been running since before a restart of the relay.
    static bool resumes_session(const Entry& entry, const RelayedFrame& frame, const base::IpAddress& source,
                                Instant now);
    /// Returns the candidate that this ClientHello belongs to, or nullptr if there are too many.
    static Candidate* stage(Entry& entry, const protocol::CandidateNonce& nonce,
                            const base::SocketAddress& source, bool verified, Instant now);
    static bool make_room(std::vector<Candidate>& candidates, bool verified, Instant now);
    void confirm(std::uint64_t connection_id, Entry& entry, const base::SocketAddress& client, Instant now);
    void end_session(std::uint64_t connection_id, Entry& entry, RelayEventKind kind);
    void check_at(std::uint64_t connection_id, Entry& entry, Instant when);
    void report(RelayEvent event);

    std::size_t capacity_;
    Hosts hosts_;
    std::size_t sessions_ = 0;
    std::priority_queue<Check, std::vector<Check>, std::greater<>> checks_;
    std::vector<RelayEvent> events_;
};

}  // namespace quillomar::pop
