#include "pop/server/registered_hosts.h"

#include <algorithm>
#include <bit>

#include "pop/request_logs.h"
#include "protocol/relay/relay_frame.h"
#include "protocol/relay/relay_keepalive.h"
#include "protocol/relay/relay_texts.h"

namespace quillomar::pop {

using protocol::cid_text;

RegisteredHost* RegisteredHosts::find(std::uint64_t connection_id) {
    const auto found = hosts_.find(connection_id);
    return found == hosts_.end() ? nullptr : &found->second;
}

std::optional<base::SocketAddress> RegisteredHosts::address(std::uint64_t connection_id) const {
    const auto host = context_.relay.read([&](const RelayTable& relay) { return relay.host(connection_id); });
    return host ? std::optional(host->address) : rendezvous_.find(connection_id);
}

RegisteredHost& RegisteredHosts::record(std::uint64_t connection_id,
                                        const protocol::HostRegistration& registration) {
    RegisteredHost& host = hosts_[connection_id];
    host.host_id = registration.host_id;
    host.key = registration.host_public_key;
    return host;
}

// Hosts with a route

bool RegisteredHosts::enter(std::uint64_t connection_id, const protocol::HostRegistration& registration,
                            AttachRegime regime, const base::SocketAddress& source, Instant now) {
    const RegisteredHost* known = find(connection_id);
    const bool had_route = known && known->prefix;
    const bool proven = !std::holds_alternative<TrustedControllers>(regime);
    if (!enter_route(connection_id, source, now)) return false;
    context_.bindings.bind(connection_id, registration.host_public_key, std::move(regime));
    context_.federation.host_bound(registration.host_public_key);

    RegisteredHost& host = record(connection_id, registration);
    if (host.prefix) routed_.remove(*host.prefix);
    host.prefix = source_prefix(source.ip);
    routed_.add(*host.prefix);
    rendezvous_.remove(connection_id);
    if (!had_route && !proven) note_unproven(connection_id);

    if (context_.settings.advertised_relay) {
        const protocol::PeerRecord peer{protocol::peer_id_of(connection_id),
                                        registration.host_public_key,
                                        context_.settings.region,
                                        *context_.settings.advertised_relay,
                                        std::nullopt,
                                        registration.nonce,
                                        registration.peer_record_signature};
        context_.federation.host_published(connection_id, peer, now);
    }
    return true;
}

bool RegisteredHosts::enter_route(std::uint64_t connection_id, const base::SocketAddress& source,
                                  Instant now) {
    const auto enter = [&](RelayTable& relay) { return relay.enter_host(connection_id, source, now); };
    const std::size_t limit = context_.settings.host_limit;
    const auto known = context_.relay.read([&](const RelayTable& relay) {
        return std::pair(relay.host(connection_id).has_value(), relay.size());
    });
    // If the table is at least half full, a single network gets up to a quarter of the entries.
    const bool crowded = known.second >= limit / 2 &&
                         routed_.of(source_prefix(source.ip)) >= std::max<std::size_t>(limit / 4, 1);
    if (!known.first && crowded) return false;
    return context_.relay.change(enter) || (make_room() && context_.relay.change(enter));
}

/// Removes a host whose address isn't proven. Any sender can forge hosts and their addresses.
bool RegisteredHosts::make_room() {
    while (!unproven_.empty()) {
        const std::uint64_t oldest = unproven_.front();
        unproven_.pop_front();
        const RegisteredHost* host = find(oldest);
        if (!host || !host->prefix || host->keepalive_us != 0) continue;
        depublish(oldest);
        return true;
    }
    return false;
}

void RegisteredHosts::note_unproven(std::uint64_t connection_id) {
    if (unproven_.size() > 2 * hosts_.size()) {
        std::erase_if(unproven_, [&](std::uint64_t id) {
            const RegisteredHost* host = find(id);
            return !host || host->keepalive_us != 0;
        });
    }
    unproven_.push_back(connection_id);
}

// Hosts that are only known for rendezvous

void RegisteredHosts::enter_for_rendezvous(std::uint64_t connection_id,
                                           const protocol::HostRegistration& registration,
                                           const base::SocketAddress& source, Instant now) {
    if (const auto gone = rendezvous_.enter(connection_id, source, now)) depublish(*gone);
    record(connection_id, registration);
    if (!context_.bindings.bind_rendezvous_only(connection_id, registration.host_public_key)) return;
    context_.federation.host_bound(registration.host_public_key);
    granted_log.line("v5 rendezvous cid={} from {} regime=rendezvous_only\n", cid_text(connection_id),
                     source.text());
}

// Admitted hosts

bool RegisteredHosts::publish(const AdmissionRequest& request, AdmittedSnapshot snapshot, Instant now) {
    const std::uint64_t connection_id = request.connection_id;
    const protocol::HostRegistration& registration = request.host();
    const RegisteredHost* known = find(connection_id);
    const bool should_log = !known || known->should_log(request.source);
    if (!enter(connection_id, registration, std::move(snapshot), request.source, now)) {
        refused_log.line("v4 admission cid={} rejected: relay capacity full\n", cid_text(connection_id));
        return false;
    }
    if (send_echo(connection_id, request.source, 1)) find(connection_id)->echoed = request.source;
    if (!should_log) return true;
    granted_log.line("{} relay authorize cid={} host_id={} region={} host_endpoint={}\n", request.version(),
                     cid_text(connection_id), registration.host_id, context_.settings.region,
                     request.source.text());
    return true;
}

void RegisteredHosts::depublish(std::uint64_t connection_id) {
    context_.relay.change([&](RelayTable& relay) { relay.remove(connection_id); });
    rendezvous_.remove(connection_id);
    if (const auto found = hosts_.find(connection_id); found != hosts_.end()) {
        if (found->second.prefix) routed_.remove(*found->second.prefix);
        hosts_.erase(found);
    }
    const auto binding = context_.bindings.find(connection_id);
    if (!binding) return;
    context_.bindings.remove(connection_id);
    context_.tcp.purge(connection_id);
    context_.federation.host_left(connection_id, binding->host_key);
}

void RegisteredHosts::prune_expired(Instant now) {
    for (const std::uint64_t connection_id :
         context_.relay.change([&](RelayTable& relay) { return relay.prune_expired(now); })) {
        depublish(connection_id);
    }
    for (const std::uint64_t connection_id : rendezvous_.prune_expired(now)) depublish(connection_id);
}

// The echo of the host's address

bool RegisteredHosts::send_echo(std::uint64_t connection_id, const base::SocketAddress& observed,
                                std::uint64_t sequence) {
    const std::uint64_t now_us = base::unix_time_us();
    protocol::ObservedAddrEcho echo{
        observed, connection_id, context_.settings.region, now_us ^ std::rotl(connection_id, 17), now_us, {}};
    echo.signature = crypto::default_suite().ed25519_sign(context_.settings.signing_key,
                                                          protocol::observed_addr_echo_preimage_v1(echo));
    const auto payload = protocol::encode_observed_addr_echo(echo);
    if (!payload) {
        refused_log.line("pop observed_addr echo cid={} encode failed: {}\n", cid_text(connection_id),
                         payload.error());
        return false;
    }
    protocol::Frame frame = protocol::relay_frame(connection_id, *payload);
    frame.seq = sequence;
    const auto sent = context_.socket.send_to(frame.encode().value(), observed);
    if (!sent) {
        refused_log.line("pop observed_addr echo cid={} to {} failed: {}\n", cid_text(connection_id),
                         observed.text(), sent.error().message());
        return false;
    }
    return true;
}

}  // namespace quillomar::pop
