/*
 * Turns the relay table's events into session reports and adds a periodic heartbeat. report()
 * takes the events, and open() and close() keep sessions_ in step with what was reported, by
 * connection ID and client address. The heartbeat derives its rates from the counters' growth
 * since last_.
 */
#include "pop/server/session_reports.h"

#include <algorithm>

#include "base/build_info.h"
#include "crypto/identifiers.h"

namespace quillomar::pop {
namespace {

// A minimum: the time is checked only when report() is called, so the real gap can be longer.
constexpr Duration kHeartbeatInterval = 30s;

}  // namespace

// The first heartbeat is due one interval after now, and as last_ starts with zero counters, its
// rates cover all traffic so far. The referenced objects must outlive this one.
SessionReports::SessionReports(const ControlContext& context, const TcpCounters& tcp,
                               const TrafficCounters& traffic, Instant now)
    : context_(context), tcp_(tcp), traffic_(traffic), started_(now), last_{now} {}

void SessionReports::report(Instant now) {
    // Events are taken even if reporting is off, so they don't pile up. The reports are sent after
    // the table is released.
    const auto events = context_.relay.change([](RelayTable& relay) { return relay.take_events(); });
    if (!context_.reporter.enabled()) return;
    for (const RelayEvent& event : events) {
        event.kind == RelayEventKind::ClientConfirmed ? open(event) : close(event);
    }
    if (now - last_.taken >= kHeartbeatInterval) send_heartbeat(now);
}

void SessionReports::open(const RelayEvent& event) {
    const auto binding = context_.bindings.find(event.connection_id);
    // Without a binding nothing is stored, so the later close isn't reported either.
    if (!binding) return;
    ReportedSession session;
    session.key = new_session_key();
    session.connection_id = event.connection_id;
    session.host_id = crypto::derive_device_id_hex(binding->host_key);
    session.authorized_set_sha16 = authorized_set_sha16(*binding->regime);
    session.opened_at_ms = base::unix_time_ms();
    session.client_addr = event.client;
    session.host_addr = event.host;
    // Sends a copy; the original is moved into the map afterwards.
    context_.reporter.send(SessionOpened{session});
    sessions_[{event.connection_id, event.client}] = std::move(session);
}

void SessionReports::close(const RelayEvent& event) {
    // Empty if the opening was never reported.
    auto session = sessions_.extract({event.connection_id, event.client});
    if (!session) return;
    context_.reporter.send(SessionClosed{std::move(session.mapped()), base::unix_time_ms(),
                                         event.bytes_host_to_client, event.bytes_client_to_host,
                                         close_reason(event.kind)});
}

SessionReports::Sample SessionReports::sample(Instant now) const {
    return {now, traffic_.bytes_in, traffic_.bytes_out, traffic_.datagrams_in};
}

void SessionReports::send_heartbeat(Instant now) {
    const Sample current = sample(now);
    const auto seconds = [](Duration duration) { return static_cast<std::uint64_t>(duration / 1s); };
    // At least 1, as the rates are divided by it.
    const std::uint64_t interval = std::max<std::uint64_t>(seconds(now - last_.taken), 1);
    Heartbeat heartbeat;
    heartbeat.version = base::kVersion;
    heartbeat.uptime_s = seconds(now - started_);
    heartbeat.wire_mode = wire_mode_text(context_.settings.wire_mode);
    heartbeat.active_pairs =
        context_.relay.read([](const RelayTable& relay) { return relay.sessions(); }) + tcp_.active_pairs;
    heartbeat.active_endpoints = 2 * heartbeat.active_pairs;
    heartbeat.bytes_in_total = current.bytes_in;
    heartbeat.bytes_out_total = current.bytes_out;
    // Multiplying first loses less: 100 bytes in 30 s give 800 / 30 = 26, not 3 * 8 = 24.
    heartbeat.bps_in = (current.bytes_in - last_.bytes_in) * 8 / interval;
    heartbeat.bps_out = (current.bytes_out - last_.bytes_out) * 8 / interval;
    heartbeat.udp_pps = (current.datagrams_in - last_.datagrams_in) / interval;
    for (const FederationPeer& peer : context_.settings.federation_peers) {
        heartbeat.federation_peers.push_back({peer.region, context_.federation.reaches(peer.region)});
    }
    heartbeat.tcp_candidate_exhausted = tcp_.candidate_exhausted;
    context_.reporter.send(std::move(heartbeat));
    // Keeps the sample used above; a new one would skip the traffic counted in the meantime.
    last_ = current;
}

}  // namespace quillomar::pop
