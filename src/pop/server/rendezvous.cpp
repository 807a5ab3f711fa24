#include "pop/server/rendezvous.h"

#include <bit>

#include "crypto/identifiers.h"
#include "pop/request_logs.h"
#include "protocol/relay/federated_reply.h"
#include "protocol/relay/punch_instruction.h"
#include "protocol/relay/relay_cookies.h"
#include "protocol/relay/relay_frame.h"
#include "protocol/relay/relay_texts.h"

namespace quillomar::pop {
namespace {

using protocol::cid_text;
using protocol::ClientNatType;

std::string error_reply(std::string_view reason) { return fmt::format("ZQ-RV1 ERROR reason={}\n", reason); }

/// Compares in constant time, so that a cookie can't be guessed byte by byte.
bool same_cookie(std::string_view shown, std::string_view expected) {
    return shown.size() == expected.size() && sodium_memcmp(shown.data(), expected.data(), shown.size()) == 0;
}

}  // namespace

/// A controller's request, and what has been found out about it.
struct Rendezvous::Lookup {
    const protocol::RendezvousRequest& request;
    const base::SocketAddress& source;
    Instant now;
    std::uint64_t connection_id = 0;
    std::optional<protocol::RendezvousV2Binding> binding;

    /// Returns the beginning of all log lines about the decision.
    std::string decision() const {
        return fmt::format("ZQ-RV1 decision host_id={} cid={} from={}", base::printable(request.host_id),
                           cid_text(connection_id), source.text());
    }
};

void Rendezvous::handle(const protocol::RendezvousRequest& request, const base::SocketAddress& source,
                        Instant now) {
    context_.answer("ZQ-RV1 reply", bytes_of(reply({request, source, now, 0, std::nullopt})), source);
}

std::string Rendezvous::reply(Lookup lookup) {
    const protocol::RendezvousRequest& request = lookup.request;
    const auto digest = crypto::decode_host_id_digest16(request.host_id);
    if (request.rv == 2 && request.request_nonce && digest)
        lookup.binding = {*request.request_nonce, *digest};

    const auto connection_id = crypto::derive_connection_id(request.host_id);
    if (!connection_id) {
        refused_log.line("ZQ-RV1 decision host_id={} from={} drop=bad_host_id\n",
                         base::printable(request.host_id), lookup.source.text());
        return error_reply("unknown_host");
    }
    lookup.connection_id = *connection_id;
    const auto address = hosts_.address(*connection_id);
    if (address && context_.settings.advertised_relay) return offer_local(lookup, *address);
    if (!context_.federation.has_peers()) {
        refused_log.line("{} drop=rendezvous_disabled\n", lookup.decision());
        return error_reply("rendezvous_disabled");
    }
    const protocol::PeerRecord* record = context_.federation.find(*connection_id);
    if (!record) {
        refused_log.line("{} drop=unknown_host\n", lookup.decision());
        return error_reply("unknown_host");
    }
    return offer_federated(lookup, *record);
}

bool Rendezvous::bound_to(const Lookup& lookup, std::string_view registered_host_id) const {
    return lookup.request.rv != 2 || (lookup.binding && lookup.request.host_id == registered_host_id);
}

std::string Rendezvous::offer_local(const Lookup& lookup, const base::SocketAddress& host_address) {
    const ServeSettings& settings = context_.settings;
    const protocol::RendezvousRequest& request = lookup.request;
    const RegisteredHost& host = *hosts_.find(lookup.connection_id);
    const auto route =
        context_.relay.read([&](const RelayTable& relay) { return relay.host(lookup.connection_id); });

    protocol::RelayOffer offer;
    offer.addr = *settings.advertised_relay;
    offer.region = settings.region;
    offer.host_addr = host_address;
    offer.client_addr = lookup.source;
    if (lookup.source.ip == host_address.ip) offer.lan_addr = host.lan;  // behind one public address
    offer.force_relay = request.nat == ClientNatType::Symmetric;
    offer.relay_tcp_addr = settings.advertised_tcp_relay;
    offer.tcp_relay = offer.relay_tcp_addr.has_value();
    offer.udp_relay = offer.udp_punch = true;

    const std::string cookie = protocol::source_cookie(settings.signing_key, lookup.source, request.host_id);
    const bool verified = request.source_cookie && same_cookie(*request.source_cookie, cookie);
    RequestLog& log = verified ? granted_log : refused_log;
    log.line("{} route=local relay={} region={} live_host={}\n", lookup.decision(), offer.addr.text(),
             offer.region, route && route->live ? base::debug(route->address) : "None");
    log.line(
        "SRCDBG cid={} from={} nat={} cookie_echoed={} verified={} host_addr={} force_relay={} relay_tcp={} "
        "caps={}\n",
        cid_text(lookup.connection_id), lookup.source.text(), base::debug(request.nat),
        request.source_cookie.has_value(), verified, host_address.text(), offer.force_relay,
        base::debug(offer.relay_tcp_addr), offer.tcp_relay ? "tcp_relay,udp_relay,udp_punch" : "");
    if (!bound_to(lookup, host.host_id)) {
        refused_log.line("{} route=local drop=v2_host_mismatch\n", lookup.decision());
        return error_reply("v2_host_mismatch");
    }

    const base::IpAddress& client = lookup.source.ip;
    if (!offer.force_relay && verified && punches_.allow(client, request.host_id, lookup.now)) {
        punch(lookup, host_address);
    } else {
        log.line("ZQ-PUNCH1 cid={} skipped: force_relay={} source_verified={} punch_rate_allowed={}\n",
                 cid_text(lookup.connection_id), offer.force_relay, verified,
                 punches_.would_allow(client, request.host_id, lookup.now));
    }
    if (verified) context_.grants.record(lookup.connection_id, client, lookup.now);
    return protocol::build_rv1_relay_reply(std::move(offer), settings.signing_key, base::unix_time_us(),
                                           cookie, lookup.binding);
}

std::string Rendezvous::offer_federated(const Lookup& lookup, const protocol::PeerRecord& record) {
    const crypto::Secret32& signing_key = context_.settings.signing_key;
    const bool through_tunnel = context_.federation.uses_tunnel(record, lookup.now);
    const std::string_view route = through_tunnel ? "federated_hint" : "federation";
    if (!bound_to(lookup, crypto::derive_device_id_hex(record.host_public_key))) {
        refused_log.line("{} route={} drop=v2_host_mismatch\n", lookup.decision(), route);
        return error_reply("v2_host_mismatch");
    }
    if (through_tunnel) {
        refused_log.line("{} route={} home_region={}\n", lookup.decision(), route, record.pop_region);
        return protocol::build_federated_hint({lookup.connection_id, true, record.pop_region}, signing_key,
                                              base::unix_time_us(), lookup.binding);
    }
    refused_log.line("{} route={} relay={} region={} public_ip={}\n", lookup.decision(), route,
                     record.relay_addr.text(), record.pop_region, base::debug(record.public_ip));
    protocol::RelayOffer offer;
    offer.addr = record.relay_addr;
    offer.region = record.pop_region;
    offer.host_addr = record.relay_addr;
    offer.client_addr = lookup.source;
    offer.force_relay = true;
    return protocol::build_rv1_relay_reply(std::move(offer), signing_key, base::unix_time_us(), std::nullopt,
                                           lookup.binding);
}

void Rendezvous::punch(const Lookup& lookup, const base::SocketAddress& host_address) const {
    const std::uint64_t connection_id = lookup.connection_id;
    const std::uint64_t now_us = base::unix_time_us();
    protocol::PunchInstruction punch{connection_id,
                                     lookup.source,
                                     context_.settings.region,
                                     now_us ^ std::rotl(connection_id, 23),
                                     now_us,
                                     {}};
    punch.signature = crypto::default_suite().ed25519_sign(context_.settings.signing_key,
                                                           protocol::punch_signed_preimage_v1(punch));
    const std::string text = protocol::encode_punch_instruction(punch);
    const auto frame = protocol::relay_frame(connection_id, to_bytes(bytes_of(text))).encode();
    if (!frame) {
        refused_log.line("ZQ-PUNCH1 cid={} encode failed: {}\n", cid_text(connection_id),
                         base::debug(frame.error()));
        return;
    }
    if (const auto sent = context_.socket.send_to(*frame, host_address); !sent) {
        refused_log.line("ZQ-PUNCH1 cid={} host={} client={} dropped: {}\n", cid_text(connection_id),
                         host_address.text(), lookup.source.text(), sent.error().message());
    }
}

}  // namespace quillomar::pop
