/*
 * Passes UDP frames between controllers and the home relay of a host in another region. handle()
 * derives the direction from the source address, applies the tunnel rule and the rate limit, and
 * lets its own route table choose the destination; the datagram is sent on unchanged. forget_old()
 * must run regularly, because it removes expired routes and empties the list of events.
 */
#include "pop/server/federated_frames.h"

#include "pop/request_logs.h"
#include "protocol/relay/relay_texts.h"

namespace quillomar::pop {

void FederatedFrames::handle(const RelayedFrame& frame, const base::SocketAddress& source, Instant now) {
    const std::uint64_t connection_id = frame.header.connection_id;
    const protocol::PeerRecord* record = context_.federation.find(connection_id);
    const bool from_home = record && record->relay_addr == source;
    // Compares only the IP with the home relay's, so a frame from another port of that relay
    // matches neither direction and is refused.
    const bool from_controller = record && record->pop_region != context_.settings.region &&
                                 record->relay_addr.ip != source.ip && !context_.federation.is_peer(source);
    if (!from_home && !from_controller) {
        refused_log.line("relay dataplane drop from={} reason=ingest:UnknownConnection\n", source.text());
        return;
    }
    const std::string cid = protocol::cid_text(connection_id);
    const std::string what = fmt::format("federation {} cid={}", from_home ? "return path" : "forward", cid);
    const auto drop = [&](std::string_view reason) {
        refused_log.line("{} from={} dropped: {}\n", what, source.text(), reason);
    };
    if (context_.federation.uses_tunnel(*record, now)) {
        // Once the tunnel is gone, frames from the home relay therefore don't pass until a
        // controller has opened the route again.
        routes_.remove(connection_id);
        return drop(from_home ? "federated cid must use the TCP tunnel (§3.4 no-UDP-leg); route removed"
                              : "federated cid must use the TCP tunnel (§3.4 no-UDP-leg)");
    }
    // Frames from the home relay aren't limited.
    if (from_controller && !limiter_.allow(source.ip, cid, now)) return drop("rate_limited");
    // Must precede route(), which needs the host's entry to find a destination.
    if (!routes_.enter_host(connection_id, record->relay_addr, now)) return drop("route_table_full");

    const bool verified = context_.grants.has(ClientGrants::kAnyHost, source.ip, now);
    const RelayDecision decision = routes_.route(frame, source, verified, now);
    if (decision.outcome != RelayOutcome::Forwarded) return drop("no_local_authorized_client_or_candidate");
    context_.answer(what, frame.datagram, decision.destination);
    if (from_home || !context_.settings.dataplane_debug) return;
    granted_log.line("{} region={} relay={} sent_bytes={}\n", what, record->pop_region,
                     record->relay_addr.text(), frame.datagram.size());
}

void FederatedFrames::forget_old(Instant now) {
    routes_.prune_expired(now);
    routes_.take_events();  // discarded, because the home relay reports these sessions
}

}  // namespace quillomar::pop
