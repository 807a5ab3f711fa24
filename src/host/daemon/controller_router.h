#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <unordered_map>
#include <variant>

#include "base/clock.h"
#include "base/socket_address.h"
#include "host/admission/client_hello_gate.h"
#include "host/admission/host_admission.h"
#include "host/admission/host_trust.h"
#include "host/session/worker_event.h"
#include "protocol/frame.h"
#include "protocol/handshake/handshake_records.h"

namespace quillomar::host {

/// What the daemon does with a frame.
namespace intake {

/// Gives it to the session that was started for this address.
struct Route {
    base::SocketAddress worker;
    bool reconnect = false;  ///< it is the ClientHello of the session's own controller, from another address
};
struct Drop {
    std::string_view reason;
};
/// Answers the source with an HsHelloRetryCookie frame.
struct Retry {
    Bytes payload;
};
/// Turns a controller away.
struct Refuse {
    std::string_view reason;
    bool notice;  ///< whether the source may be told in the clear: not when the running session has it
};
/// Starts a session for the source.
struct Spawn {
    protocol::CandidateNonce hello_nonce;
};

}  // namespace intake

using IntakeOutcome = std::variant<intake::Route, intake::Drop, intake::Retry, intake::Refuse, intake::Spawn>;

/// Sorts what comes in at the daemon's socket: to a running session, to a new one, or away.
///
/// Knows the sessions by the address that each was started for, and the addresses to which their controllers
/// have moved. Belongs to the daemon's receive loop, and starts and sends nothing itself.
class ControllerRouter {
 public:
    ControllerRouter(std::string host_id, std::uint64_t connection_id,
                     std::shared_ptr<HostAdmission> admission, std::shared_ptr<ClientHelloGate> gate,
                     TrustLookup trust);

    IntakeOutcome sort_frame(const protocol::Frame& frame, const base::SocketAddress& source, Instant now);

    /// Before a session starts and after it has ended.
    void register_session(const base::SocketAddress& source, const protocol::CandidateNonce& hello_nonce);
    void forget_session(const base::SocketAddress& worker);
    void handle_worker_event(const WorkerEvent& event, Instant now);

 private:
    enum class SessionPhase : std::uint8_t { Pending, Streaming, Superseded, Ending };

    struct RoutedSession {
        protocol::CandidateNonce hello_nonce;
        SessionPhase phase = SessionPhase::Pending;
        AdmissionIdentity identity;
    };
    /// Another address of a session's controller.
    struct ReconnectAlias {
        base::SocketAddress worker;
        Instant created;
        bool confirmed;                          ///< by the session, not only guessed here
        protocol::CandidateNonce hello_nonce{};  ///< of the hello with which the controller came there
    };

    IntakeOutcome route_client_hello(const protocol::ClientHelloV3& hello, const base::SocketAddress& source,
                                     Instant now);
    const base::SocketAddress* session_of(const protocol::ClientHelloV3& hello,
                                          const base::SocketAddress& source) const;
    IntakeOutcome route_reconnect(const protocol::ClientHelloV3& hello, const base::SocketAddress& source,
                                  const base::SocketAddress& worker, Instant now);
    bool is_trusted(const protocol::ClientHelloV3& hello) const;
    bool may_claim_host(const protocol::ClientHelloV3& hello, bool trusted, Instant now) const;
    bool is_second_path(const protocol::ClientHelloV3& hello) const;
    bool has_session_from(const base::IpAddress& ip) const;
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

    std::unordered_map<base::SocketAddress, RoutedSession> sessions_;
    std::unordered_map<base::SocketAddress, ReconnectAlias> aliases_;
    base::ShareLimiter<base::IpAddress> routes_{16};  ///< of strangers that get so far
};

}  // namespace quillomar::host
