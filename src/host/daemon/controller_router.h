#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <variant>
#include <vector>

#include "base/clock.h"
#include "base/socket_address.h"
#include "host/admission/client_hello_gate.h"
#include "host/admission/host_admission.h"
#include "host/admission/host_trust.h"
#include "host/session/worker_event.h"
#include "protocol/frame.h"
#include "protocol/handshake/handshake_records.h"

namespace quillomar::host {

/// The possible decisions about a received frame.
namespace intake {

/// Forward the frame to the session that was started for the address `worker`.
struct Route {
    base::SocketAddress worker;
    bool reconnect = false;  ///< the frame is a ClientHello from the session's controller at another address
};
struct Drop {
    std::string_view reason;
};
/// Answer the sender with an HsHelloRetryCookie frame.
struct Retry {
    Bytes payload;
};
/// Refuse the controller.
struct Refuse {
    std::string_view reason;
    /// true if the sender may get an unencrypted notice; false if its address belongs to the running session
    bool notice;
};
/// Start a session for the sender.
struct Spawn {
    protocol::CandidateNonce hello_nonce;
    bool trusted;  ///< true if the ClientHello is signed with a trusted key
    std::optional<base::SocketAddress> replaced = {};  ///< a slow handshake that must end first
};

}  // namespace intake

using IntakeOutcome = std::variant<intake::Route, intake::Drop, intake::Retry, intake::Refuse, intake::Spawn>;

/// Decides for each frame from the daemon's socket whether it goes to a running session, starts a new one, or
/// is rejected.
///
/// Sessions are identified by the address from which they were started. The router also tracks the addresses
/// to which controllers have moved since. It doesn't start sessions or send anything itself. Not thread-safe.
/// Use only in the daemon's receive loop.
class ControllerRouter {
 public:
    /// `relays` are the addresses from which relays forward the frames of controllers.
    ControllerRouter(std::string host_id, std::uint64_t connection_id,
                     std::shared_ptr<HostAdmission> admission, std::shared_ptr<ClientHelloGate> gate,
                     TrustLookup trust, std::vector<base::SocketAddress> relays = {});

    IntakeOutcome route_frame(const protocol::Frame& frame, const base::SocketAddress& source, Instant now);

    /// Call register_session() before a session starts, and forget_session() after it has ended.
    void register_session(const base::SocketAddress& source, const intake::Spawn& spawn, Instant now);
    void forget_session(const base::SocketAddress& worker, Instant now);
    void handle_worker_event(const WorkerEvent& event, Instant now);

 private:
    enum class SessionPhase : std::uint8_t { Pending, Streaming, Superseded, Ending };

    struct RoutedSession {
        protocol::CandidateNonce hello_nonce;
        bool trusted;
        Instant started;
        SessionPhase phase = SessionPhase::Pending;
        AdmissionIdentity identity;
    };
    /// Another address from which a session's controller sends.
    struct ReconnectAlias {
        base::SocketAddress worker;
        Instant created;
        bool confirmed;                          ///< true if the session has verified the address
        protocol::CandidateNonce hello_nonce{};  ///< nonce of the ClientHello from this address
    };

    IntakeOutcome route_client_hello(const protocol::ClientHelloV3& hello, const base::SocketAddress& source,
                                     Instant now);
    const base::SocketAddress* find_session_to_reconnect(const protocol::ClientHelloV3& hello,
                                                         const base::SocketAddress& source) const;
    IntakeOutcome route_reconnect(const protocol::ClientHelloV3& hello, const base::SocketAddress& source,
                                  const base::SocketAddress& worker, Instant now);
    bool is_trusted(const protocol::ClientHelloV3& hello) const;
    bool may_claim_host(const protocol::ClientHelloV3& hello, bool trusted, Instant now) const;
    bool is_second_path(const protocol::ClientHelloV3& hello) const;
    bool has_session_from(const base::IpAddress& ip) const;
    bool has_failed_recently(const base::IpAddress& ip, Instant now) const;
    std::optional<base::SocketAddress> find_slow_handshake(const std::optional<base::IpAddress>& ip,
                                                           Instant now) const;
    void drop_old_aliases(Instant now);
    bool holds_host(AdmissionId admission, Instant now) const;
    void apply(const worker_event::Streaming& event, Instant now);
    void apply(const worker_event::PathConfirmed& event, Instant now);
    void apply(const worker_event::Ending& event, Instant now);

    const std::string host_id_;
    const std::uint64_t connection_id_;
    const std::shared_ptr<HostAdmission> admission_;
    const std::shared_ptr<ClientHelloGate> gate_;
    const TrustLookup trust_;
    const std::vector<base::SocketAddress> relays_;

    std::unordered_map<base::SocketAddress, RoutedSession> sessions_;
    std::unordered_map<base::SocketAddress, ReconnectAlias> aliases_;
    /// Times of the last failed handshakes, by address.
    std::unordered_map<base::IpAddress, Instant> failures_;
    /// Limits the handshakes of untrusted controllers.
    base::PerKeyRateLimiter<base::IpAddress> handshake_limiter_{16};
};

}  // namespace quillomar::host
