#include "pop/federation/fed_demux.h"

#include <algorithm>

#include "pop/request_logs.h"
#include "protocol/relay/federated_reply.h"
#include "protocol/relay/relay_texts.h"

namespace quillomar::pop {
namespace {

using namespace tunnel_event;

constexpr Duration kAnswerTimeout = 3s;
constexpr int kMaxSentAtOnce = 32;

template <typename... Handlers>
struct Overloaded : Handlers... {
    using Handlers::operator()...;
};
template <typename... Handlers>
Overloaded(Handlers...) -> Overloaded<Handlers...>;

/// Logs the reason, because the controller gets no answer.
auto refuse(const protocol::FedAttemptOpen& open, std::string_view reason) {
    refused_log.line("federated attempt refused cid={} host_id={}: {}\n",
                     protocol::cid_text(open.connection_id), base::printable(open.host_id), reason);
    return fail(reason);
}

}  // namespace

FedDemux::FedDemux(const FederationTables& tables, TunnelConnections::Handle tunnel, TunnelStreams& streams,
                   SplicedLegs& legs, Instant now)
    : tables_(tables), tunnel_(std::move(tunnel)), streams_(streams), legs_(legs), home_status_reader_(now) {}

FedDemux::~FedDemux() {
    for (const auto& [generation, handshake] : handshakes_) {
        if (const auto* awaited = std::get_if<Accepted>(&handshake.state))
            tables_.entry.remove(awaited->terms, tunnel_, handshake.stream);
    }
}

void FedDemux::handle(TunnelCommand command, Instant now) {
    std::visit([&](auto& kind) { handle(kind, now); }, command);
}

void FedDemux::handle(TunnelEvent event, Instant now) {
    std::visit([&](auto& kind) { handle(kind, now); }, event);
}

void FedDemux::check_timers(Instant now) {
    std::erase_if(handshakes_, [&](const auto& entry) {
        const auto* requested = std::get_if<Requested>(&entry.second.state);
        if (requested == nullptr || now - requested->attempt.created <= kAnswerTimeout) return false;
        streams_.finish(entry.second.stream, CloseReason::Timeout, now);
        return true;
    });
}

bool FedDemux::send_home_status(Instant now) {
    if (tables_.producer == nullptr || tables_.connections.find(tunnel_->region) != tunnel_) return false;
    const std::uint64_t now_s = base::unix_time_ms() / 1000;
    for (int i = 0; i < kMaxSentAtOnce && !streams_.is_busy(); ++i) {
        const auto record = tables_.producer->next(home_status_reader_, now, now_s);
        if (!record) return false;
        if (auto frame = protocol::encode_home_status(*record)) streams_.send_message(*std::move(frame));
    }
    return true;
}

void FedDemux::handle(tunnel_command::OpenAttempt& command, Instant now) {
    const protocol::ZqRv1FedRequest& request = command.attempt.request;
    if (now - command.attempt.created > kAnswerTimeout) return;
    auto message = protocol::encode_fed_attempt_open_v1(
        {request.connection_id, request.host_id, request.controller_public_key, request.candidate_nonce,
         tables_.hosts.home().region, command.attempt.source});
    if (!message) return;
    auto stream = streams_.open(request.connection_id, now);
    if (!stream && !streams_.is_full()) {
        make_room(command.attempt, now);
        stream = streams_.open(request.connection_id, now);
    }
    if (!stream) return;  // the controller will repeat its request
    streams_.send(*stream, *std::move(message));
    handshakes_.emplace(stream->generation, Handshake{*stream, Requested{std::move(command.attempt)}});
}

/// Removes the oldest attempt from the address with the most attempts, among those whose controllers haven't
/// proved their identity yet.
void FedDemux::make_room(const EntryAttempt& attempt, Instant now) {
    const std::uint64_t connection_id = attempt.request.connection_id;
    const bool host_is_crowded = streams_.is_crowded(connection_id);
    std::map<base::IpAddress, std::vector<std::uint64_t>> attempts;  // by subscriber, oldest first
    for (const auto& [generation, handshake] : handshakes_) {
        const auto* requested = std::get_if<Requested>(&handshake.state);
        const auto* awaited = std::get_if<Accepted>(&handshake.state);
        if (!requested && !awaited) continue;
        const std::uint64_t host =
            requested ? requested->attempt.request.connection_id : awaited->terms.connection_id;
        if (host_is_crowded && host != connection_id) continue;
        const base::IpAddress& source = requested ? requested->attempt.source.ip : awaited->source;
        attempts[source.subscriber()].push_back(generation);
    }
    const auto largest =
        std::ranges::max_element(attempts, {}, [](const auto& entry) { return entry.second.size(); });
    if (largest == attempts.end()) return;
    const auto evicted = handshakes_.find(largest->second.front());
    if (const auto* awaited = std::get_if<Accepted>(&evicted->second.state))
        tables_.entry.remove(awaited->terms, tunnel_, evicted->second.stream);
    streams_.drop(evicted->second.stream, CloseReason::Refused, now);
    handshakes_.erase(evicted);
}

void FedDemux::handle(tunnel_command::JoinController& command, Instant now) {
    if (handshakes_.erase(command.stream.generation) == 0) return;  // the command owns the leg and closes it
    streams_.send(command.stream, to_bytes(command.proof));
    streams_.confirm(command.stream);
    legs_.start(command.stream, std::move(command.leg), now);
}

void FedDemux::handle(tunnel_command::CloseStream& command, Instant now) {
    if (handshakes_.erase(command.stream.generation) > 0)
        streams_.finish(command.stream, CloseReason::Ended, now);
}

void FedDemux::handle(PeerOpened& event, Instant) {
    handshakes_.emplace(event.stream.generation, Handshake{event.stream, Opened{}});
}

void FedDemux::handle(StreamData& event, Instant now) {
    const StreamRef stream = event.stream;
    if (legs_.carries(stream)) return legs_.deliver(stream, event.bytes, now);
    streams_.consumed(stream, event.bytes.size());
    const auto found = handshakes_.find(stream.generation);
    if (found == handshakes_.end()) return;

    const auto state = found->second.state;
    const auto outcome = std::visit(
        Overloaded{
            [&](const Requested& requested) -> Outcome<std::string_view> {
                home_answered(stream, requested.attempt, event.bytes, now);
                return {};
            },
            [](const Accepted&) -> Outcome<std::string_view> { return {}; },
            [&](const Opened&) { return attempt_opened(stream, event.bytes, now); },
            [&](const FedAttempt& attempt) { return attempt_proved(stream, attempt, event.bytes, now); },
        },
        state);
    if (outcome) return;
    handshakes_.erase(stream.generation);
    streams_.finish(stream, CloseReason::Refused, now);
}

void FedDemux::handle(StreamClosed& event, Instant now) {
    legs_.stream_closed(event.stream, now);
    const auto found = handshakes_.find(event.stream.generation);
    if (found == handshakes_.end()) return;
    if (const auto* awaited = std::get_if<Accepted>(&found->second.state))
        tables_.entry.remove(awaited->terms, tunnel_, event.stream);
    handshakes_.erase(found);
}

void FedDemux::handle(MessageReceived& event, Instant now) {
    const auto record = protocol::decode_home_status(event.bytes);
    if (!record)
        return refused_log.line("FED-HOME-STATUS recv rejected: malformed ({})\n",
                                base::debug(record.error()));
    const std::uint64_t now_s = base::unix_time_ms() / 1000;
    const auto changed = tables_.ledger.accept(*record, tunnel_->region, now, now_s);
    if (!changed) {
        return refused_log.line("FED-HOME-STATUS reject home={} host={} by peer={}: {}\n",
                                base::printable(record->region), base::printable(record->host_id),
                                tunnel_->region, base::debug(changed.error()));
    }
    granted_log.line(
        "FED-HOME-STATUS accept home={} host={} federated={} ready={} epoch={} seq={} mode_changed={}\n",
        record->region, base::printable(record->host_id), record->federated, record->ready, record->epoch,
        record->seq, *changed);
}

void FedDemux::home_answered(StreamRef stream, const EntryAttempt& attempt, ByteView answer, Instant now) {
    const auto home = protocol::decode_fed_home_reply_v1(answer);
    if (!home || home->home_region != tunnel_->region) return;  // a relay may only answer for its own region
    const protocol::ZqRv1FedRequest& request = attempt.request;
    const FedProofTerms terms{request.connection_id,   request.host_id,   request.controller_public_key,
                              request.candidate_nonce, home->home_region, home->home_relay_addr,
                              home->challenge};
    tables_.entry.add({terms, tunnel_, stream, now});
    answer_controller(attempt, *home);
    handshakes_.at(stream.generation).state = Accepted{terms, attempt.source.ip};
}

void FedDemux::answer_controller(const EntryAttempt& attempt, const protocol::FedHomeReply& home) {
    const protocol::ZqRv1FedRequest& request = attempt.request;
    const auto reply = protocol::build_fed_reply(
        {request.connection_id, request.candidate_nonce, home.home_region, home.home_relay_addr,
         tables_.entry_tcp_addr, home.challenge, home.tcp_required},
        tables_.signing_key, base::unix_time_us(), attempt.binding);
    if (!reply) return;
    if (auto sent = tables_.socket.send_to(bytes_of(*reply), attempt.source); !sent) {
        refused_log.line("ZQ-RV1 FED-REPLY cid={} to {} dropped: {}\n",
                         protocol::cid_text(request.connection_id), attempt.source.text(),
                         sent.error().message());
    }
}

Outcome<std::string_view> FedDemux::attempt_opened(StreamRef stream, ByteView message, Instant now) {
    const auto open = protocol::decode_fed_attempt_open_v1(message);
    if (!open) return fail("bad attempt-open");
    auto attempt = tables_.hosts.open(*open, stream, now, base::unix_time_ms());
    if (!attempt) return refuse(*open, attempt.error());
    const FedHosts::Home& home = tables_.hosts.home();
    auto reply = protocol::encode_fed_home_reply_v1({attempt->challenge, home.region, home.relay_addr, true});
    if (!reply) return fail("home reply encode");
    streams_.send(stream, *std::move(reply));
    handshakes_.at(stream.generation).state = *std::move(attempt);
    return {};
}

Outcome<std::string_view> FedDemux::attempt_proved(StreamRef stream, const FedAttempt& attempt,
                                                   ByteView proof, Instant now) {
    const auto admission = tables_.hosts.admit(attempt, proof, tables_.tcp, now, base::unix_time_ms());
    if (!admission) return refuse(attempt.open, admission.error());
    auto joined = join_host(stream, *admission, now);
    if (!joined) {
        tables_.hosts.release(*admission);
        refused_log.line("federated splice refused cid={} host_id={}: {}\n",
                         protocol::cid_text(admission->connection_id), admission->host_id, joined.error());
    }
    return joined;
}

Outcome<std::string_view> FedDemux::join_host(StreamRef stream, const FedAdmission& admission, Instant now) {
    auto host = tables_.tcp.take_waiting_host(admission.connection_id, admission.attach_nonce);
    if (!host) return fail("Absent");
    SplicedLeg leg(std::move(host->stream),
                   [slots = host->slots, &hosts = tables_.hosts, admission] { hosts.release(admission); });
    if (!tables_.hosts.join(admission, leg.socket)) return fail("StaleGeneration");
    handshakes_.erase(stream.generation);
    streams_.confirm(stream);
    legs_.start(stream, std::move(leg), now);
    return {};
}

}  // namespace quillomar::pop
