#include "host/daemon/controller_router.h"

#include <fmt/format.h>

#include <algorithm>

namespace quillomar::host {
namespace {

using Kind = AdmissionIdentity::Kind;
using protocol::ClientHelloV3;
using protocol::PayloadType;

constexpr Duration kGuessedAliasLifetime = 15s;
constexpr std::size_t kMaxAliases = 16;

// An attacker with many addresses must not keep others out. Therefore, a new controller may replace a slow
// handshake, but leaves each one enough time for a slow network. After a failure, the controller's address
// has to leave some places to others.
constexpr std::size_t kMaxSessions = 8;
constexpr std::size_t kMaxUntrusted = 6;
constexpr std::size_t kMaxAfterFailure = 4;
constexpr Duration kHandshakeTime = 2s;
constexpr Duration kFailureLifetime = 30s;

constexpr std::string_view kReplayed = "replayed ClientHello (nonce already used)";

}  // namespace

ControllerRouter::ControllerRouter(std::string host_id, std::uint64_t connection_id,
                                   std::shared_ptr<HostAdmission> admission,
                                   std::shared_ptr<ClientHelloGate> gate, TrustLookup trust,
                                   std::vector<base::SocketAddress> relays)
    : host_id_(std::move(host_id)),
      connection_id_(connection_id),
      admission_(std::move(admission)),
      gate_(std::move(gate)),
      trust_(std::move(trust)),
      relays_(std::move(relays)) {}

IntakeOutcome ControllerRouter::route_frame(const protocol::Frame& frame, const base::SocketAddress& source,
                                            Instant now) {
    if (sessions_.contains(source)) return intake::Route{source};
    drop_old_aliases(now);
    if (frame.payload_type != PayloadType::HsClientHello) {
        const auto alias = aliases_.find(source);
        if (alias != aliases_.end() && frame.connection_id == connection_id_) {
            return intake::Route{alias->second.worker};
        }
        return intake::Drop{"stray frame from an unknown source"};
    }
    if (frame.connection_id != connection_id_) {
        return intake::Drop{"ClientHello for a foreign connection id"};
    }
    const auto hello = protocol::parse_client_hello_v3(frame.payload);
    if (!hello) return intake::Drop{"ClientHello unparseable"};
    if (is_second_path(*hello)) {
        return intake::Drop{"duplicate ClientHello while a handshake is in progress"};
    }

    // This is a repeated hello, because the session's answer was lost. The session answers it again; the
    // nonce is already marked as used.
    const auto alias = aliases_.find(source);
    if (alias != aliases_.end() && alias->second.hello_nonce == hello->candidate_nonce) {
        return intake::Route{.worker = alias->second.worker, .reconnect = true};
    }

    auto verdict = gate_->check(frame, source, now);
    if (auto* retry = std::get_if<ClientHelloGate::Retry>(&verdict)) {
        return intake::Retry{std::move(retry->payload)};
    }
    if (const auto* refused = std::get_if<ClientHelloGate::Refuse>(&verdict)) {
        return intake::Drop{refused->reason};
    }

    auto outcome = route_client_hello(*hello, source, now);
    // If the hello is forwarded, the session records the nonce. If it is dropped, the controller repeats it.
    const bool is_answered =
        std::holds_alternative<intake::Spawn>(outcome) || std::holds_alternative<intake::Refuse>(outcome);
    if (is_answered && !gate_->record_hello_nonce(hello->candidate_nonce, now)) {
        return intake::Drop{kReplayed};
    }
    return outcome;
}

IntakeOutcome ControllerRouter::route_client_hello(const ClientHelloV3& hello,
                                                   const base::SocketAddress& source, Instant now) {
    const auto refuse = [&](std::string_view reason) {
        return intake::Refuse{.reason = reason, .notice = !aliases_.contains(source)};
    };
    if (admission_->diagnostic_mode()) {
        return refuse(
            "diagnostic mode (QUILLOMAR_HOST_V4_REGISTRATION off): this host refuses every session");
    }
    const bool trusted = is_trusted(hello);
    if (!trusted && !handshake_limiter_.allow(source.ip.subscriber(), now)) {
        return intake::Drop{"cid/source-ip route budget exhausted"};
    }
    if (const auto* worker = find_session_to_reconnect(hello, source))
        return route_reconnect(hello, source, *worker, now);
    if (!may_claim_host(hello, trusted, now)) {
        return refuse("host busy: another controller holds this host (N-05)");
    }
    intake::Spawn spawn{hello.candidate_nonce, trusted};
    const auto running = static_cast<std::size_t>(std::ranges::count_if(
        sessions_, [](const auto& entry) { return entry.second.phase != SessionPhase::Ending; }));
    if (!trusted && has_session_from(source.ip)) {
        // The slow handshake has failed, so the address can't keep its place if others need it.
        if (running <= kMaxAfterFailure) spawn.replaced = find_slow_handshake(source.ip, now);
        if (!spawn.replaced) return intake::Drop{"source-ip pending worker cap reached"};
        return spawn;
    }
    const bool has_failed = !trusted && has_failed_recently(source.ip, now);
    const std::size_t max_sessions = trusted ? kMaxSessions : has_failed ? kMaxAfterFailure : kMaxUntrusted;
    if (running < max_sessions) return spawn;
    if (!has_failed) spawn.replaced = find_slow_handshake(std::nullopt, now);
    if (spawn.replaced) return spawn;
    constexpr std::string_view kFull = "controller worker cap reached";
    return trusted ? IntakeOutcome(refuse(kFull)) : intake::Drop{kFull};
}

/// Returns the worker address of the session whose controller signed this hello, to reconnect from another
/// address. Returns nullptr if there is none.
const base::SocketAddress* ControllerRouter::find_session_to_reconnect(
    const ClientHelloV3& hello, const base::SocketAddress& source) const {
    const auto signed_by_controller = [&](const RoutedSession& session) {
        return session.identity.kind == Kind::ControllerKey && hello.is_signed_by(session.identity.key);
    };
    if (const auto alias = aliases_.find(source); alias != aliases_.end()) {
        const auto session = sessions_.find(alias->second.worker);
        return signed_by_controller(session->second) ? &session->first : nullptr;
    }
    for (const auto& [worker, session] : sessions_) {
        if (session.phase == SessionPhase::Streaming && signed_by_controller(session)) return &worker;
    }
    return nullptr;
}

IntakeOutcome ControllerRouter::route_reconnect(const ClientHelloV3& hello, const base::SocketAddress& source,
                                                const base::SocketAddress& worker, Instant now) {
    const auto alias = aliases_.find(source);
    if (alias != aliases_.end()) {
        alias->second.created = now;
        alias->second.hello_nonce = hello.candidate_nonce;
    } else if (aliases_.size() < kMaxAliases) {
        aliases_.insert({source, {worker, now, false, hello.candidate_nonce}});
    } else {
        return intake::Drop{"pending reconnect alias cap reached"};
    }
    return intake::Route{.worker = worker, .reconnect = true};
}

bool ControllerRouter::is_trusted(const ClientHelloV3& hello) const {
    const auto trust = trust_();
    return trust && std::ranges::any_of(trust->keys_for(host_id_),
                                        [&](const auto& key) { return hello.is_signed_by(key); });
}

/// Returns true if the host is free for the sender of the hello.
bool ControllerRouter::may_claim_host(const ClientHelloV3& hello, bool trusted, Instant now) const {
    const auto blocking_admission = admission_->blocking_admission(now);
    if (!blocking_admission || (trusted && blocking_admission->is_silent(now))) return true;
    return blocking_admission->identity.kind == Kind::ControllerKey &&
           hello.is_signed_by(blocking_admission->identity.key);
}

/// Returns true if the same hello has already started a handshake from another address.
bool ControllerRouter::is_second_path(const ClientHelloV3& hello) const {
    return std::any_of(sessions_.begin(), sessions_.end(), [&](const auto& entry) {
        return entry.second.phase == SessionPhase::Pending &&
               entry.second.hello_nonce == hello.candidate_nonce;
    });
}

bool ControllerRouter::has_session_from(const base::IpAddress& ip) const {
    return std::any_of(sessions_.begin(), sessions_.end(), [&](const auto& entry) {
        return entry.first.ip.subscriber() == ip.subscriber() && entry.second.phase != SessionPhase::Ending;
    });
}

bool ControllerRouter::has_failed_recently(const base::IpAddress& ip, Instant now) const {
    const auto failure = failures_.find(ip.subscriber());
    return failure != failures_.end() && now - failure->second < kFailureLifetime;
}

/// Returns the worker address of the oldest handshake that has had enough time, or std::nullopt if there is
/// none. Considers only handshakes from `ip` if it is set. Trusted controllers always finish theirs.
std::optional<base::SocketAddress> ControllerRouter::find_slow_handshake(
    const std::optional<base::IpAddress>& ip, Instant now) const {
    std::optional<base::SocketAddress> slowest;
    Instant started = now - kHandshakeTime;
    for (const auto& [worker, session] : sessions_) {
        if (session.phase != SessionPhase::Pending || session.trusted || session.started > started) continue;
        if (ip && worker.ip.subscriber() != ip->subscriber()) continue;
        slowest = worker;
        started = session.started;
    }
    return slowest;
}

void ControllerRouter::drop_old_aliases(Instant now) {
    std::erase_if(aliases_, [&](const auto& entry) {
        return !entry.second.confirmed && now - entry.second.created > kGuessedAliasLifetime;
    });
}

void ControllerRouter::register_session(const base::SocketAddress& source, const intake::Spawn& spawn,
                                        Instant now) {
    if (spawn.replaced) apply(worker_event::Ending{*spawn.replaced}, now);
    aliases_.erase(source);
    sessions_.insert_or_assign(
        source,
        RoutedSession{
            .hello_nonce = spawn.hello_nonce, .trusted = spawn.trusted, .started = now, .identity = {}});
}

void ControllerRouter::forget_session(const base::SocketAddress& worker, Instant now) {
    const auto session = sessions_.find(worker);
    if (session == sessions_.end()) return;
    // All controllers that come through a relay share its address.
    const bool is_relay = std::ranges::find(relays_, worker) != relays_.end();
    if (session->second.identity.kind == Kind::Unknown && !is_relay) {
        std::erase_if(failures_,
                      [&](const auto& failure) { return now - failure.second >= kFailureLifetime; });
        failures_.insert_or_assign(worker.ip.subscriber(), now);
    }
    sessions_.erase(session);
    std::erase_if(aliases_, [&](const auto& entry) { return entry.second.worker == worker; });
}

bool ControllerRouter::holds_host(AdmissionId admission, Instant now) const {
    const auto blocking_admission = admission_->blocking_admission(now);
    return blocking_admission && blocking_admission->id == admission;
}

void ControllerRouter::handle_worker_event(const WorkerEvent& event, Instant now) {
    std::visit([&](const auto& happened) { apply(happened, now); }, event);
}

void ControllerRouter::apply(const worker_event::Streaming& event, Instant now) {
    if (event.connection_id != connection_id_) return;
    const auto session = sessions_.find(event.worker);
    if (!holds_host(event.admission, now)) {
        fmt::print(stderr, "[daemon] ignoring Streaming from {}: its admission no longer holds the host\n",
                   event.worker.text());
        if (session != sessions_.end()) session->second.phase = SessionPhase::Superseded;
        return;
    }
    if (session == sessions_.end()) return;
    for (auto& [worker, other] : sessions_) {
        const bool same_controller = other.identity == event.identity && other.identity.kind != Kind::Unknown;
        if (other.phase == SessionPhase::Streaming && same_controller) other.phase = SessionPhase::Superseded;
    }
    session->second.phase = SessionPhase::Streaming;
    session->second.identity = event.identity;
}

void ControllerRouter::apply(const worker_event::PathConfirmed& event, Instant now) {
    if (event.connection_id != connection_id_ || !sessions_.contains(event.worker)) return;
    if (!holds_host(event.admission, now)) return;
    std::erase_if(aliases_, [&](const auto& entry) {
        return entry.second.confirmed && entry.second.worker == event.worker;
    });
    if (sessions_.contains(event.new_source)) return;
    aliases_.insert_or_assign(event.new_source, ReconnectAlias{event.worker, now, true});
}

void ControllerRouter::apply(const worker_event::Ending& event, Instant) {
    const auto session = sessions_.find(event.worker);
    if (session == sessions_.end()) return;
    session->second.phase = SessionPhase::Ending;
    std::erase_if(aliases_, [&](const auto& alias) { return alias.second.worker == event.worker; });
}

}  // namespace quillomar::host
