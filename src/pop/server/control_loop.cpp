/*
 * Dispatches control datagrams and does the periodic work. Each datagram is offered to the
 * federation's delta handler, then to the requests recognised by their content, and finally to the
 * handlers of relayed frames, until one of them claims it. These handlers work on one shared
 * context, and several also on the same table of hosts. run() alternates between a batch from the
 * inbox and the verdicts of the admission, with housekeeping about once per second.
 */
#include "pop/server/control_loop.h"

#include "pop/request_logs.h"
#include "pop/server/nat_probe.h"
#include "protocol/relay/federated_reply.h"
#include "protocol/relay/relay_probe.h"
#include "protocol/relay/stun_binding.h"

namespace quillomar::pop {
namespace {

constexpr Duration kHousekeepingInterval = 1s;

}  // namespace

// The handlers get context_, the loop's own copy, not the parameter, because they may keep a
// reference to it. It must therefore be declared before them, as must hosts_.
ControlLoop::ControlLoop(const ControlContext& context, const TcpCounters& tcp_counters,
                         const TrafficCounters& traffic, Instant now)
    : context_(context),
      hosts_(context_),
      address_proofs_(context_),
      registrations_(context_, hosts_),
      keepalives_(context_, hosts_),
      rendezvous_(context_, hosts_),
      federated_frames_(context_),
      reports_(context_, tcp_counters, traffic, now) {}

void ControlLoop::run(ControlInbox& inbox, const std::stop_token& stop) {
    // Without this, a stop would go unnoticed until take() reaches its deadline.
    const std::stop_callback wake(stop, [&] { inbox.wake(); });
    Instant due = base::monotonic_now() + kHousekeepingInterval;
    while (!stop.stop_requested()) {
        for (const ControlDatagram& datagram : inbox.take(due)) handle(datagram, base::monotonic_now());
        const Instant now = base::monotonic_now();
        // Also runs after an empty batch, so without traffic a verdict waits no longer than until
        // the next housekeeping.
        context_.admission.apply_verdicts(hosts_, now);
        if (now < due) continue;
        housekeeping(now);
        // Counted from now, so missed runs aren't made up for: if due was 10 s and it is now 13 s,
        // the next run is at 14 s.
        due = now + kHousekeepingInterval;
    }
    // Closing comes first so that the last report can still cover these sessions.
    context_.relay.change([](RelayTable& relay) { relay.close_all(); });
    reports_.report(base::monotonic_now());
}

void ControlLoop::housekeeping(Instant now) {
    hosts_.prune_expired(now);
    context_.federation.housekeeping(now);
    federated_frames_.forget_old(now);
    reports_.report(now);
}

void ControlLoop::handle(const ControlDatagram& datagram, Instant now) {
    if (context_.federation.handle_delta(datagram.bytes, datagram.source, now)) return;
    if (!handle_request(datagram, now)) handle_frame(datagram, now);
}

bool ControlLoop::handle_request(const ControlDatagram& datagram, Instant now) {
    const base::SocketAddress& source = datagram.source;
    if (protocol::is_relay_probe(datagram.bytes)) {
        context_.answer("probe pong", {&protocol::kRelayProbeAnswer, 1}, source);
        return true;
    }
    if (const auto response = protocol::build_stun_binding_response(datagram.bytes, source)) {
        // The key is the same for all STUN requests, so the limit applies per address. A request
        // above it gets no answer but still counts as handled.
        if (stun_.allow(source.ip, kStunKey, now))
            context_.answer("stun binding response", *response, source);
        return true;
    }
    if (protocol::is_fed_request(datagram.bytes)) {
        handle_federated_request(datagram, now);
        return true;
    }
    const auto request = protocol::parse_rv1_request(datagram.bytes);
    if (!request) return false;
    if (requests_.allow(source.ip, request->host_id, now)) rendezvous_.handle(*request, source, now);
    return true;
}

void ControlLoop::handle_federated_request(const ControlDatagram& datagram, Instant now) {
    protocol::ZqRv1FedRequest request;
    std::optional<protocol::RendezvousV2Binding> binding;
    // Version 2 is tried first. Its nonce and host ID digest go into the reply as a binding, which
    // stays empty for version 1.
    if (const auto version_2 = protocol::decode_zq_rv1_fed_request_v2(datagram.bytes)) {
        const auto digest = crypto::decode_host_id_digest16(version_2->host_id);
        if (!digest) return;
        request = *version_2;
        binding = {version_2->request_nonce, *digest};
    } else if (auto version_1 = protocol::decode_zq_rv1_fed_request(datagram.bytes)) {
        request = *std::move(version_1);
    } else {
        return;
    }
    const auto nonce = binding ? std::optional(binding->client_request_nonce) : std::nullopt;
    const auto cookie = context_.federation.request(request, nonce, datagram.source, now);
    // Requests without a cookie end before the limiter and use up none of the allowance, which is
    // shared with direct rendezvous requests.
    if (!cookie || !requests_.allow(datagram.source.ip, request.host_id, now)) return;
    const std::string reply = protocol::build_fed_cookie_reply(
        {request.connection_id, *cookie}, context_.settings.signing_key, base::unix_time_us(), binding);
    context_.answer("ZQ-RV1 FED-COOKIE", bytes_of(reply), datagram.source);
}

void ControlLoop::handle_frame(const ControlDatagram& datagram, Instant now) {
    const auto frame = RelayedFrame::read(datagram.bytes);
    if (!frame) return;
    if (AddressProofs::concerns(*frame)) return address_proofs_.handle(*frame, datagram.source, now);
    // Carries two clocks: the monotonic one for expiry, and Unix time for comparison with the
    // timestamps that hosts sign.
    const HostMessage message{
        frame->header.connection_id, frame->header.seq, frame->payload(), datagram.source, now,
        base::unix_time_us()};
    // Without an advertised relay address, registrations aren't tried, and their frames go on to
    // the next handlers.
    const bool may_register = context_.settings.advertised_relay.has_value();
    if (may_register && registrations_.handle(message)) return;
    if (keepalives_.handle(message)) return;
    if (context_.federation.has_peers()) federated_frames_.handle(*frame, datagram.source, now);
}

}  // namespace quillomar::pop
