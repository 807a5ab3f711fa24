#include "pop/server/relay_table.h"

#include <algorithm>
#include <tuple>

#include "pop/client_hello.h"

namespace quillomar::pop {
namespace {

using protocol::PayloadType;

constexpr Duration kHostLifetime = 180s;  // without registration or keepalive
// time without frames after which a controller's session has ended; the same as on the host
constexpr Duration kClientLifetime = 30s;
// time without frames after which the host may accept another device of its account
constexpr Duration kClientTimeout = 5s;
// time for which a controller is assigned before the host has accepted it
constexpr Duration kHandshakeTime = 2s;
constexpr Duration kHostPause = 1500ms;       // hosts send at least twice per second during a session
constexpr Duration kClientPause = 3s;         // controllers answer at least once per second
constexpr Duration kPingTimeout = 1500ms;     // controllers that receive nothing send a ping once per second
constexpr Duration kMaxFrameDelay = 500ms;    // for frames that were sent before the end of a session
constexpr Duration kCandidateLifetime = 30s;  // since the first ClientHello
constexpr std::size_t kMaxCandidates = 8;
constexpr std::uint8_t kMaxMoves = 4;
constexpr std::uint8_t kMaxPerSecond = 8;  // ClientHellos of a candidate, and cookies for it, per second
constexpr std::size_t kMaxEvents = 65536;

bool is_encrypted(const RelayedFrame& frame) {
    return (frame.header.flags & protocol::Frame::kFlagEncrypted) != 0;
}

bool ends_handshake(const RelayedFrame& frame) {
    return frame.header.is(PayloadType::HsHostAuth) || frame.header.is(PayloadType::HsFinished);
}

/// Returns true if this frame of the host shows that it has decrypted the controller's frames.
bool answers_session(const RelayedFrame& frame) {
    return is_encrypted(frame) &&
           (frame.header.is(PayloadType::ControlPing) || frame.header.is(PayloadType::InputAck));
}

bool is_session_end(const RelayedFrame& frame) {
    return frame.header.is(PayloadType::ControlClose) && is_encrypted(frame);
}

/// Returns true if this frame of the host answers the attempt with this nonce.
bool answers(const RelayedFrame& frame, const protocol::CandidateNonce& nonce) {
    constexpr std::string_view kHostHelloTag = "ZQ-HH-v2";
    const ByteView payload = frame.payload();
    if (frame.header.is(PayloadType::HsHostHello)) {
        return text_of(payload).starts_with(kHostHelloTag) &&
               text_of(payload.subspan(kHostHelloTag.size())).starts_with(text_of(nonce));
    }
    if (frame.header.is(PayloadType::HsChunk)) return text_of(payload).contains(text_of(nonce));
    if (!frame.header.is(PayloadType::HsHelloRetryCookie)) return false;
    const auto retry = protocol::parse_hello_retry_cookie(payload);
    return retry && retry->candidate_nonce == nonce;
}

}  // namespace

std::string_view close_reason(RelayEventKind kind) {
    switch (kind) {
        case RelayEventKind::ClientConfirmed: break;
        case RelayEventKind::ClientRebind: return "client_rebind";
        case RelayEventKind::ClientSlotReclaimed: return "client_slot_reclaimed";
        case RelayEventKind::AuthorizationReplaced: return "authorization_replaced";
        case RelayEventKind::PeerLeft: return "peer_left";
        case RelayEventKind::PopShutdown: return "pop_shutdown";
    }
    return "";
}

// Registrations and keepalives

bool RelayTable::enter_host(std::uint64_t connection_id, const base::SocketAddress& address, Instant now) {
    auto found = hosts_.find(connection_id);
    if (found == hosts_.end()) {
        if (hosts_.size() >= capacity_) return false;
        found = hosts_.try_emplace(connection_id).first;
        found->second.host = address;
        check_at(connection_id, found->second, now + kHostLifetime);
    }
    Entry& entry = found->second;
    entry.refreshed = now;
    if (entry.host == address) return true;

    entry.host = address;
    entry.live = false;
    if (entry.client) {  // the controller continues in a new session with the host's new address
        const Client client = *entry.client;
        end_session(connection_id, entry, RelayEventKind::AuthorizationReplaced);
        confirm(connection_id, entry, client.address, now);
        entry.client->accepted = client.accepted;
    }
    return true;
}

bool RelayTable::refresh_live(std::uint64_t connection_id, const base::SocketAddress& live, Instant now) {
    const auto found = hosts_.find(connection_id);
    if (found == hosts_.end() || found->second.host != live) return false;
    found->second.live = true;
    found->second.refreshed = now;
    return true;
}

bool RelayTable::remove(std::uint64_t connection_id) {
    const auto found = hosts_.find(connection_id);
    if (found == hosts_.end()) return false;
    end_session(connection_id, found->second, RelayEventKind::PeerLeft);
    hosts_.erase(found);
    return true;
}

std::vector<std::uint64_t> RelayTable::prune_expired(Instant now) {
    std::vector<std::uint64_t> gone;
    while (!checks_.empty() && checks_.top().when <= now) {
        const auto [when, connection_id] = checks_.top();
        checks_.pop();
        const auto found = hosts_.find(connection_id);
        if (found == hosts_.end() || found->second.check != when) continue;
        Entry& entry = found->second;
        if (entry.client && now - entry.client->last_from_client >= kClientLifetime) {
            end_session(connection_id, entry, RelayEventKind::ClientSlotReclaimed);
        }
        if (entry.client) {
            check_at(connection_id, entry, entry.client->last_from_client + kClientLifetime);
        } else if (now - entry.refreshed < kHostLifetime) {
            check_at(connection_id, entry, entry.refreshed + kHostLifetime);
        } else {
            gone.push_back(connection_id);
            hosts_.erase(found);
        }
    }
    return gone;
}

void RelayTable::close_all() {
    for (auto& [connection_id, entry] : hosts_) {
        end_session(connection_id, entry, RelayEventKind::PopShutdown);
    }
    hosts_.clear();
}

std::optional<RelayTable::Host> RelayTable::host(std::uint64_t connection_id) const {
    const auto found = hosts_.find(connection_id);
    if (found == hosts_.end()) return std::nullopt;
    const Entry& entry = found->second;
    return Host{entry.host, entry.live, entry.candidates.size(), entry.client.has_value()};
}

// Frames

RelayDecision RelayTable::route(const RelayedFrame& frame, const base::SocketAddress& source,
                                bool verified_client, Instant now) {
    const std::uint64_t connection_id = frame.header.connection_id;
    const auto found = hosts_.find(connection_id);
    if (found == hosts_.end()) return {RelayOutcome::UnknownConnection, {}};
    Entry& entry = found->second;
    if (source == entry.host) return from_host(connection_id, entry, frame, now);
    if (!entry.client || source != entry.client->address) {
        return from_unknown_sender(entry, frame, source, verified_client, now);
    }
    return from_client(entry, frame, now);
}

RelayDecision RelayTable::from_client(Entry& entry, const RelayedFrame& frame, Instant now) {
    entry.client->last_from_client = now;
    if (is_session_end(frame)) entry.client->ended_at = now;
    entry.client->bytes_to_host += frame.datagram.size();
    return {RelayOutcome::Forwarded, entry.host};
}

RelayDecision RelayTable::from_host(std::uint64_t connection_id, Entry& entry, const RelayedFrame& frame,
                                    Instant now) {
    const auto answered =
        std::find_if(entry.candidates.begin(), entry.candidates.end(), [&](const Candidate& candidate) {
            return now - candidate.staged <= kCandidateLifetime && answers(frame, candidate.nonce);
        });
    if (answered != entry.candidates.end()) {
        const base::SocketAddress destination = answered->address;
        if (frame.header.is(PayloadType::HsHelloRetryCookie)) {
            const bool passes = answered->cookies.take(now);
            return {passes ? RelayOutcome::Forwarded : RelayOutcome::NoRoute, destination, true};
        }
        confirm(connection_id, entry, destination, now);
        entry.handshake_done = true;
        if (!entry.handshake_queue) entry.handshake_queue = std::make_unique<HandshakeQueue>();
        entry.handshake_queue->end_turn(destination.ip, now);
    }
    const bool refuses = frame.header.is(PayloadType::ControlClose) && !is_encrypted(frame);
    if (refuses && !entry.candidates.empty() && (!entry.client || entry.client->accepted))
        return refuse_candidate(entry.candidates, now);
    if (!entry.client) {
        if (is_encrypted(frame)) entry.last_unassigned_frame = now;
        return {RelayOutcome::NoRoute, {}};
    }
    if (is_session_end(frame)) entry.client->ended_at = now;
    const bool accepts =
        ends_handshake(frame) || (answers_session(frame) && now >= entry.client->answers_from);
    if (!entry.client->accepted && accepts) {
        entry.client->accepted = entry.handshake_done = true;
        entry.candidates = {};  // too late
        if (entry.handshake_queue && entry.handshake_queue->end_with_success(entry.client->address.ip))
            entry.handshake_queue.reset();
    }
    entry.client->last_from_host = now;
    entry.client->bytes_to_client += frame.datagram.size();
    return {RelayOutcome::Forwarded, entry.client->address};
}

/// Forwards the answer of a busy host, which contains no nonce, to the latest attempt. Only possible if all
/// attempts come from one address, where each attempt uses its own port.
RelayDecision RelayTable::refuse_candidate(std::vector<Candidate>& candidates, Instant now) {
    Candidate& latest = candidates.back();
    const bool alone = std::ranges::all_of(
        candidates, [&](const Candidate& candidate) { return candidate.address.ip == latest.address.ip; });
    if (!alone || !latest.cookies.take(now)) return {RelayOutcome::NoRoute, {}};
    return {RelayOutcome::Forwarded, latest.address, true};
}

RelayDecision RelayTable::from_unknown_sender(Entry& entry, const RelayedFrame& frame,
                                              const base::SocketAddress& source, bool verified, Instant now) {
    if (!frame.header.is(PayloadType::HsClientHello)) {
        if (!resumes_session(entry, frame, source.ip, now)) return {RelayOutcome::ThirdEndpoint, {}};
        confirm(frame.header.connection_id, entry, source, now);
        return from_client(entry, frame, now);
    }
    const auto nonce = client_hello_nonce(frame.payload());
    if (!nonce) return {RelayOutcome::NoCandidateNonce, {}};
    if (entry.handshake_queue && verified) {
        // Doesn't wait for a controller whose frames the host hasn't answered.
        const bool unanswered = std::ranges::any_of(entry.candidates, [&](const Candidate& candidate) {
            return candidate.address.ip == source.ip && now - candidate.staged >= kHandshakeTime;
        });
        if (unanswered) {
            entry.handshake_queue->end_turn(source.ip, now);
        } else {
            entry.handshake_queue->request_turn(source.ip, now);
        }
    }
    const bool taken = entry.client && entry.client->keeps_slot(source.ip, now);
    // A controller that has proved its address may receive the answer that the host is busy. After a restart
    // of the relay, the assigned controller may be the wrong one, and this one the right one.
    const bool host_decides = taken && (entry.client->accepted || !entry.handshake_done);
    const bool may_reach_host =
        !taken || (verified && host_decides && entry.client->competing_hellos.take(now));
    const bool must_wait = entry.handshake_queue && entry.handshake_queue->must_wait(source.ip, now);
    Candidate* const candidate =
        may_reach_host && !must_wait ? stage(entry, *nonce, source, verified, now) : nullptr;
    if (!candidate || !candidate->hellos.take(now)) return {RelayOutcome::ThirdEndpoint, {}};
    return {RelayOutcome::Forwarded, entry.host, true};
}

bool RelayTable::resumes_session(const Entry& entry, const RelayedFrame& frame, const base::IpAddress& source,
                                 Instant now) {
    if (entry.handshake_done || !is_encrypted(frame)) return false;
    if (!entry.client) return now - entry.last_unassigned_frame < kHostPause;
    // Another controller has claimed the running session, but the host hasn't answered it. The claim can't be
    // repeated from another port of the same address before the real controller had its chance.
    const bool had_enough_time = source.subscriber() == entry.client->address.ip.subscriber()
                                     ? now - entry.client->last_from_client >= kClientPause
                                     : now - entry.client->confirmed >= kPingTimeout;
    return had_enough_time && now - entry.client->last_from_host < kHostPause;
}

bool RelayTable::Rate::take(Instant now) {
    if (now - since >= 1s) *this = {now, 0};
    return passed < kMaxPerSecond && ++passed;
}

RelayTable::Candidate* RelayTable::stage(Entry& entry, const protocol::CandidateNonce& nonce,
                                         const base::SocketAddress& source, bool verified, Instant now) {
    auto& candidates = entry.candidates;
    std::erase_if(candidates, [&](const Candidate& old) { return now - old.staged > kCandidateLifetime; });
    const auto known = std::find_if(candidates.begin(), candidates.end(),
                                    [&](const Candidate& candidate) { return candidate.nonce == nonce; });
    if (known != candidates.end()) {
        if (known->address == source) return &*known;
        if (known->address.ip != source.ip || known->moves >= kMaxMoves) return nullptr;
        known->address = source;
        ++known->moves;
        return &*known;
    }
    if (candidates.size() >= kMaxCandidates && !make_room(candidates, verified, now)) return nullptr;
    return &candidates.emplace_back(Candidate{nonce, source, verified, now, 0, {now}, {now}});
}

/// Removes a candidate, so that forged ClientHellos can't lock out a controller. A controller with a proven
/// address replaces one without. All others replace a candidate of an address that has several. If there is
/// none, a controller with a proven address replaces the oldest candidate that the host had enough time to
/// answer.
bool RelayTable::make_room(std::vector<Candidate>& candidates, bool verified, Instant now) {
    const auto crowd = [&](const Candidate& of) {
        return std::count_if(candidates.begin(), candidates.end(), [&](const Candidate& candidate) {
            return candidate.address.ip == of.address.ip;
        });
    };
    const auto is_evictable = [&](const Candidate& candidate) {
        return candidate.verified ? verified && crowd(candidate) > 1 : verified || crowd(candidate) > 1;
    };
    auto evicted = candidates.end();
    for (auto at = candidates.begin(); at != candidates.end(); ++at) {  // the oldest first
        if (!is_evictable(*at)) continue;
        const auto rank = [&](const Candidate& of) { return std::tuple(!of.verified, crowd(of)); };
        if (evicted == candidates.end() || rank(*at) > rank(*evicted)) evicted = at;
    }
    if (evicted == candidates.end() && verified && now - candidates.front().staged >= kHandshakeTime)
        evicted = candidates.begin();
    if (evicted == candidates.end()) return false;
    candidates.erase(evicted);
    return true;
}

// Sessions

bool RelayTable::Client::keeps_slot(const base::IpAddress& other, Instant now) const {
    if (last_from_client - ended_at < kMaxFrameDelay) return false;
    if (other != address.ip)
        return now - (accepted ? last_from_client : confirmed) < (accepted ? kClientTimeout : kHandshakeTime);
    // The ClientHello may come from the same controller, which has restarted, or from another one behind the
    // same NAT. Only in the first case has the session stopped.
    return accepted && now - last_from_client < kClientPause && now - last_from_host < kHostPause;
}

void RelayTable::confirm(std::uint64_t connection_id, Entry& entry, const base::SocketAddress& client,
                         Instant now) {
    entry.candidates = {};
    const Instant answers_from = entry.client ? now + kMaxFrameDelay : now;
    if (entry.client) {
        const bool same_ip = entry.client->address.ip == client.ip;
        end_session(connection_id, entry,
                    same_ip ? RelayEventKind::ClientRebind : RelayEventKind::ClientSlotReclaimed);
    }
    entry.client = Client{.address = client,
                          .confirmed = now,
                          .last_from_client = now,
                          .last_from_host = now,
                          .ended_at = {},
                          .answers_from = answers_from,
                          .competing_hellos = {}};
    ++sessions_;
    // An earlier check will schedule the next one.
    if (entry.check > now + kClientLifetime) check_at(connection_id, entry, now + kClientLifetime);
    report({RelayEventKind::ClientConfirmed, connection_id, client, entry.host});
}

void RelayTable::end_session(std::uint64_t connection_id, Entry& entry, RelayEventKind kind) {
    if (!entry.client) return;
    const Client client = *std::exchange(entry.client, std::nullopt);
    --sessions_;
    report({kind, connection_id, client.address, entry.host, client.bytes_to_client, client.bytes_to_host});
}

void RelayTable::check_at(std::uint64_t connection_id, Entry& entry, Instant when) {
    entry.check = when;
    checks_.push({when, connection_id});
}

void RelayTable::report(RelayEvent event) {
    if (events_.size() < kMaxEvents) events_.push_back(event);
}

}  // namespace quillomar::pop
