#include "pop/report/report_documents.h"

#include <algorithm>

namespace quillomar::pop {
namespace {

// greatest integer that all JSON parsers read exactly
constexpr std::uint64_t kMaxExactInteger = (std::uint64_t{1} << 53) - 1;
constexpr std::uint64_t kMaxTotal = (std::uint64_t{1} << 63) - 1;

std::uint64_t number(std::uint64_t value) { return std::min(value, kMaxExactInteger); }

struct OpenEvent {
    std::string type = "open";
    std::string session_key;
    std::string pop_id;
    std::string pop_region;
    std::string leg = "host_side";
    std::string transport;
    std::string connection_id;
    std::string host_id;
    std::optional<std::string> controller_pubkey_hex;
    std::string authorized_set_sha16;
    std::uint64_t opened_at_ms = 0;
    std::string client_addr;
    std::string host_addr;
    JSON_RECORD(OpenEvent, type, session_key, pop_id, pop_region, leg, transport, connection_id, host_id,
                or_null(controller_pubkey_hex), authorized_set_sha16, opened_at_ms, client_addr, host_addr)
};

struct CloseEvent {
    std::string type = "close";
    std::string session_key;
    std::string pop_region;
    std::string leg = "host_side";
    std::string transport;
    std::string connection_id;
    std::string host_id;
    std::optional<std::string> controller_pubkey_hex;
    std::string client_addr;
    std::string host_addr;
    std::uint64_t opened_at_ms = 0;
    std::uint64_t closed_at_ms = 0;
    std::uint64_t bytes_host_to_client = 0;
    std::uint64_t bytes_client_to_host = 0;
    std::string reason;
    JSON_RECORD(CloseEvent, type, session_key, pop_region, leg, transport, connection_id, host_id,
                or_null(controller_pubkey_hex), client_addr, host_addr, opened_at_ms, closed_at_ms,
                bytes_host_to_client, bytes_client_to_host, reason)
};

struct ReportedPeer {
    std::string region;
    bool ok = true;
    JSON_RECORD(ReportedPeer, region, ok)
};

struct HeartbeatRecord {
    std::string version;
    std::uint64_t uptime_s = 0;
    std::string wire_mode;
    std::uint64_t active_pairs = 0;
    std::uint64_t active_endpoints = 0;
    std::uint64_t pending_attaches = 0;
    std::uint64_t bytes_in_total = 0;
    std::uint64_t bytes_out_total = 0;
    std::uint64_t bps_in_1m = 0;
    std::uint64_t bps_out_1m = 0;
    std::uint64_t udp_pps_1m = 0;
    std::vector<ReportedPeer> federation_peers;
    std::uint64_t drops_reporter = 0;
    std::uint64_t tcp_candidate_exhausted = 0;
    std::optional<double> load1;
    JSON_RECORD(HeartbeatRecord, version, uptime_s, wire_mode, active_pairs, active_endpoints,
                pending_attaches, bytes_in_total, bytes_out_total, bps_in_1m, bps_out_1m, udp_pps_1m,
                federation_peers, drops_reporter, tcp_candidate_exhausted, or_null(load1))
};

/// Returns the fields that both events of a session share.
template <typename Event>
Event event_of(const ReportedSession& session, const ReportingRelay& relay) {
    Event event;
    event.session_key = session.key;
    event.pop_region = relay.pop_region;
    event.transport = session.transport;
    event.connection_id = std::to_string(session.connection_id);
    event.host_id = session.host_id;
    event.controller_pubkey_hex = session.controller_pubkey_hex;
    event.opened_at_ms = number(session.opened_at_ms);
    event.client_addr = session.client_addr.text();
    event.host_addr = session.host_addr.text();
    return event;
}

}  // namespace

std::string session_document(const SessionOpened& event, const ReportingRelay& relay) {
    auto record = event_of<OpenEvent>(event.session, relay);
    record.pop_id = relay.pop_id;
    record.authorized_set_sha16 = event.session.authorized_set_sha16;
    return base::write_json(record);
}

std::string session_document(const SessionClosed& event, const ReportingRelay& relay) {
    auto record = event_of<CloseEvent>(event.session, relay);
    record.closed_at_ms = number(event.closed_at_ms);
    record.bytes_host_to_client = number(event.bytes_host_to_client);
    record.bytes_client_to_host = number(event.bytes_client_to_host);
    record.reason = event.reason;
    return base::write_json(record);
}

std::string heartbeat_document(const Heartbeat& heartbeat, std::uint64_t drops, std::optional<double> load1) {
    HeartbeatRecord record;
    record.version = heartbeat.version;
    record.uptime_s = number(heartbeat.uptime_s);
    record.wire_mode = heartbeat.wire_mode;
    record.active_pairs = number(heartbeat.active_pairs);
    record.active_endpoints = number(heartbeat.active_endpoints);
    record.bytes_in_total = std::min(heartbeat.bytes_in_total, kMaxTotal);
    record.bytes_out_total = std::min(heartbeat.bytes_out_total, kMaxTotal);
    record.bps_in_1m = number(heartbeat.bps_in);
    record.bps_out_1m = number(heartbeat.bps_out);
    record.udp_pps_1m = number(heartbeat.udp_pps);
    for (const Heartbeat::Peer& peer : heartbeat.federation_peers) {
        record.federation_peers.push_back({peer.region, peer.ok});
    }
    record.drops_reporter = number(drops);
    record.tcp_candidate_exhausted = number(heartbeat.tcp_candidate_exhausted);
    record.load1 = load1;
    return base::write_json(record);
}

}  // namespace quillomar::pop
