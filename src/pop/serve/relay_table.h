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
#include "pop/serve/handshake_turns.h"
#include "pop/serve/relayed_frame.h"
#include "protocol/handshake/handshake_records.h"

namespace quillomar::pop {

/// What becomes of a frame.
enum class RelayOutcome {
    Forwarded,
    UnknownConnection,  ///< no host with this connection id is registered here
    NoRoute,            ///< the host speaks to a controller that isn't there
    ThirdEndpoint,      ///< a stranger speaks, or a controller for whom there is no place now
    NoCandidateNonce    ///< a ClientHello that nothing can be recognised by
};
DEBUG_ENUM(RelayOutcome, Forwarded, UnknownConnection, NoRoute, ThirdEndpoint, NoCandidateNonce)

struct RelayDecision {
    RelayOutcome outcome = RelayOutcome::Forwarded;
    base::SocketAddress destination;  ///< when it is forwarded
    bool of_candidate = false;        ///< to or from a controller that has no place yet
};

/// What happened to the session of a controller's address. The numbers are those of the reports' reasons.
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
/// As reports say it.
std::string_view close_reason(RelayEventKind kind);

/// Where the frames of each connection id go: from the host's address to its controller's and back.
///
/// A host enters with its registration. A controller is staged with its ClientHello, under the nonce in it,
/// and takes the one place beside the host when the host's answer carries that nonce: the relay can't tell
/// who is who, so the host decides. Until the host has authenticated itself to the controller, the place is
/// only lent.
///
/// When a host speaks to a controller before anybody has shaken hands with it here, this relay was restarted
/// in the middle of a session: whoever speaks to the host too gets the place back, and keeps it when the host
/// answers him.
class RelayTable {
 public:
    explicit RelayTable(std::size_t capacity) : capacity_(capacity) {}

    // Registrations and keepalives.

    /// Adds a host, or says where it is now. False when there is no room for another one.
    bool enter_host(std::uint64_t connection_id, const base::SocketAddress& address, Instant now);
    /// The host is still where it registered from; false when it is not, or isn't registered.
    bool refresh_live(std::uint64_t connection_id, const base::SocketAddress& live, Instant now);
    /// True when there was something to remove.
    bool remove(std::uint64_t connection_id);
    /// Removes what is over, and gives the connection ids of the hosts among it.
    std::vector<std::uint64_t> prune_expired(Instant now);
    void close_all();

    struct Host {
        base::SocketAddress address;
        bool live = false;           ///< a keepalive has confirmed the address
        std::size_t candidates = 0;  ///< controllers that may get the place beside it
        bool has_client = false;     ///< one has it
    };
    std::optional<Host> host(std::uint64_t connection_id) const;
    std::size_t size() const { return hosts_.size(); }
    std::size_t sessions() const { return sessions_; }

    // Frames.

    /// `verified_client`: the sender of a ClientHello has shown that it receives at its address.
    RelayDecision route(const RelayedFrame& frame, const base::SocketAddress& source, bool verified_client,
                        Instant now);
    /// What happened since the last call.
    std::vector<RelayEvent> take_events() { return std::exchange(events_, {}); }

 private:
    /// So many frames of one kind in a second.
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
        std::uint8_t moves = 0;  ///< how often its port has changed
        Rate hellos;
        Rate cookies;
    };
    struct Client {
        base::SocketAddress address;
        Instant confirmed;
        Instant heard;
        Instant told;           ///< when the host spoke to it last
        Instant parted;         ///< when one of the two said goodbye
        Instant answers_from;   ///< before that the host may still answer somebody else
        bool accepted = false;  ///< the host has authenticated itself to it, or answers what it says
        Rate asked;             ///< whether the host has time for somebody else
        std::uint64_t bytes_to_client = 0;
        std::uint64_t bytes_to_host = 0;

        /// Against a ClientHello from another address.
        bool keeps_place(const base::IpAddress& other, Instant now) const;
    };
    struct Entry {
        base::SocketAddress host;
        bool live = false;
        Instant refreshed;
        Instant check;  ///< when prune_expired() looks at it again
        std::optional<Client> client;
        std::vector<Candidate> candidates;
        std::unique_ptr<HandshakeTurns> turns;  ///< while none of several controllers is accepted
        bool has_shaken_hands = false;
        Instant spoke_to_nobody;  ///< within a session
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
    RelayDecision from_stranger(Entry& entry, const RelayedFrame& frame, const base::SocketAddress& source,
                                bool verified, Instant now);
    RelayDecision from_client(Entry& entry, const RelayedFrame& frame, Instant now);
    /// Whether the sender's session has been running since before a restart.
    static bool goes_on(const Entry& entry, const RelayedFrame& frame, const base::IpAddress& source,
                        Instant now);
    /// The candidate that this ClientHello belongs to; none when there is no place for it.
    static Candidate* stage(Entry& entry, const protocol::CandidateNonce& nonce,
                            const base::SocketAddress& source, bool verified, Instant now);
    static bool make_room(std::vector<Candidate>& candidates, bool verified);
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
