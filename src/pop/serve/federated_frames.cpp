#include "pop/serve/federated_frames.h"

#include "pop/client_hello.h"
#include "pop/peer_log.h"
#include "protocol/relay/relay_texts.h"

namespace quillomar::pop {
namespace {

using protocol::cid_text;
using protocol::PayloadType;

constexpr std::size_t kMostRoutes = 16384;
constexpr Duration kRouteLifetime = 300s;
/// Against a ClientHello from elsewhere: since the last use once the host has accepted the controller, before
/// that for one handshake.
constexpr Duration kPlaceKept = 2s;
/// The same against every other ClientHello once the session runs: its controller speaks once a second.
constexpr Duration kSessionKept = 3s;

}  // namespace

void FederatedFrames::handle(const RelayedFrame& frame, const base::SocketAddress& source, Instant now) {
    const std::uint64_t connection_id = frame.header.connection_id;
    const protocol::PeerRecord* record = context_.federation.find(connection_id);
    const auto back = routes_.find({source, connection_id});
    if (back != routes_.end()) {
        if (record && context_.federation.uses_tunnel(*record, now)) {
            refused_log.line(
                "federation return path cid={} from={} dropped: federated cid must use the TCP tunnel (§3.4 "
                "no-UDP-leg); route removed\n",
                cid_text(connection_id), source.text());
            routes_.erase(back);
            return;
        }
        back->second.used = now;
        back->second.accepted |=
            frame.header.is(PayloadType::HsHostAuth) || frame.header.is(PayloadType::HsFinished);
        context_.answer(fmt::format("federation return path cid={}", cid_text(connection_id)), frame.datagram,
                        back->second.client);
        return;
    }
    const bool elsewhere = record && record->pop_region != context_.settings.region &&
                           record->relay_addr.ip != source.ip && !context_.federation.is_peer(source);
    if (elsewhere) return forward(frame, source, *record, now);
    refused_log.line("relay dataplane drop from={} reason=ingest:UnknownConnection\n", source.text());
}

void FederatedFrames::forward(const RelayedFrame& frame, const base::SocketAddress& source,
                              const protocol::PeerRecord& record, Instant now) {
    const std::uint64_t connection_id = frame.header.connection_id;
    const std::string cid = cid_text(connection_id);
    const auto drop = [&](std::string_view reason) {
        refused_log.line("federation forward cid={} from={} dropped: {}\n", cid, source.text(), reason);
    };
    if (context_.federation.uses_tunnel(record, now)) {
        return drop("federated cid must use the TCP tunnel (§3.4 no-UDP-leg)");
    }
    const Key key(record.relay_addr, connection_id);
    const auto known = routes_.find(key);
    if (!may_send(frame, source, known == routes_.end() ? nullptr : &known->second, now)) {
        return drop("no_local_authorized_client_or_candidate");
    }
    if (!limiter_.allow(source.ip, cid, now)) return drop("rate_limited");
    if (known == routes_.end() && routes_.size() >= kMostRoutes) {
        forget_old(now);
        if (routes_.size() >= kMostRoutes) return drop("route_table_full");
    }
    Route& route = routes_[key];
    if (route.client.ip != source.ip) route.begun = now;
    if (route.client != source) route.accepted = false;
    route.client = source;
    route.used = route.heard = now;
    if (const auto sent = context_.socket.send_to(frame.datagram, record.relay_addr); !sent) {
        refused_log.line("federation forward cid={} region={} relay={} dropped: {}\n", cid, record.pop_region,
                         record.relay_addr.text(), sent.error().message());
    } else if (context_.settings.dataplane_debug) {
        granted_log.line("federation forward cid={} region={} relay={} sent_bytes={}\n", cid,
                         record.pop_region, record.relay_addr.text(), frame.datagram.size());
    }
}

bool FederatedFrames::may_send(const RelayedFrame& frame, const base::SocketAddress& source,
                               const Route* route, Instant now) const {
    if (route && route->client == source) return true;
    const bool elsewhere = route && route->client.ip != source.ip;
    if (elsewhere && now - (route->accepted ? route->used : route->begun) < kPlaceKept) return false;
    if (route && route->accepted && now - route->heard < kSessionKept) return false;
    return frame.header.is(PayloadType::HsClientHello) && client_hello_nonce(frame.payload()).has_value();
}

void FederatedFrames::forget_old(Instant now) {
    std::erase_if(routes_, [&](const auto& route) { return now - route.second.used > kRouteLifetime; });
}

}  // namespace quillomar::pop
