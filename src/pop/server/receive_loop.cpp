#include "pop/server/receive_loop.h"

#include <algorithm>
#include <thread>

#include "pop/request_logs.h"
#include "pop/server/address_proofs.h"
#include "protocol/relay/peer_record.h"
#include "protocol/relay/relay_probe.h"
#include "protocol/relay/relay_texts.h"

namespace quillomar::pop {
namespace {

using protocol::cid_text;

/// A cheap check. Returns true for all datagrams that the control loop can answer.
bool may_be_request(ByteView datagram) {
    if (protocol::is_relay_probe(datagram)) return true;
    const bool may_be_stun = datagram.size() >= 20 && datagram[0] == 0 && datagram[1] == 1;
    const std::string_view text = text_of(datagram);
    const std::size_t begin = std::min(text.find_first_not_of(" \t\r\n\v\f"), text.size());
    return may_be_stun || text.substr(begin).starts_with("ZQ-");
}

std::string type_text(const protocol::FrameHeader& header) {
    const auto type = protocol::payload_type_from_u16(header.payload_type);
    return type ? base::debug(*type) : std::to_string(header.payload_type);
}

std::string host_text(const RelayTable::Host& host) {
    return fmt::format("authorized_host={} live_host={}", base::debug(std::optional(host.address)),
                       base::debug(host.live ? std::optional(host.address) : std::nullopt));
}

}  // namespace

bool ArrivalRate::should_wait_for_more(std::size_t datagrams, Instant now) {
    constexpr Duration kWindow = 5ms;
    constexpr std::size_t kWorthwhile = 4;  // minimum number of datagrams for which waiting pays off
    constexpr std::size_t kEnough = 64;     // larger batches aren't cheaper per datagram
    counted_ += datagrams;
    if (now - window_start_ >= kWindow) {
        dense_ = counted_ * kGatherTime >= kWorthwhile * (now - window_start_);
        window_start_ = now;
        counted_ = 0;
    }
    return dense_ && datagrams < kEnough;
}

ReceiveLoop::ReceiveLoop(const Parts& parts) : parts_(parts) {}

Outcome<std::string> ReceiveLoop::run(const Shutdown& end) {
    while (!end.requested()) {
        if (const auto received = parts_.socket.try_receive(received_); !received) {
            return fail("recv_from: " + received.error().message());
        }
        const Instant now = base::monotonic_now();
        if (received_.size() > 0) serve_batch(received_.size(), now);
        if (received_.size() == kBatch) continue;
        if (arrival_rate_.should_wait_for_more(received_.size(), now)) {
            std::this_thread::sleep_until(now + ArrivalRate::kGatherTime);
        } else if (const auto ready = base::wait_for_input({parts_.socket.fd(), end.fd()}, std::nullopt);
                   !ready) {
            return fail("recv_from: " + ready.error().message());
        }
    }
    return {};
}

void ReceiveLoop::serve_batch(std::size_t count, Instant now) {
    const std::span items = std::span(items_).first(count);
    std::uint64_t bytes = 0;
    for (std::size_t i = 0; i < count; ++i) {
        items[i].datagram = received_.bytes(i);
        items[i].source = received_.source(i);
        bytes += items[i].datagram.size();
        sort(items[i], now);
    }
    parts_.relay.change([&](RelayTable& relay) {
        for (Item& item : items) decide(relay, item, now);
    });
    for (const Item& item : items) dispatch(item, now);
    parts_.socket.send(outgoing_, [](const base::SocketAddress& target, const base::IoError& error) {
        refused_log.line("send_to {} dropped: {}\n", target.text(), error.message());
    });
    parts_.traffic.datagrams_in += count;
    parts_.traffic.bytes_in += bytes;
}

void ReceiveLoop::sort(Item& item, Instant now) {
    item.verified = false;
    item.sender = SenderClass::Unknown;
    const auto frame = RelayedFrame::read(item.datagram);
    if (!frame) {
        if (protocol::is_federation_message(item.datagram) && is_peer(item.source))
            item.sender = SenderClass::Relay;
        item.destination = may_be_request(item.datagram) ? Destination::Request : Destination::Drop;
        return;
    }
    item.frame = *frame;
    if (AddressProofs::concerns(*frame)) {
        item.destination = Destination::Request;
        item.sender = SenderClass::Verifying;
        return;
    }
    item.destination =
        text_of(frame->payload()).starts_with("ZQRELAY-") ? Destination::HostMessage : Destination::Session;
    if (frame->header.is(protocol::PayloadType::HsClientHello)) {
        const auto shown = [&](std::uint64_t host) { return parts_.grants.has(host, item.source.ip, now); };
        item.verified = shown(frame->header.connection_id) || shown(ClientGrants::kAnyHost);
    }
}

void ReceiveLoop::decide(RelayTable& relay, Item& item, Instant now) const {
    if (item.destination == Destination::Session) {
        item.decision = relay.route(item.frame, item.source, item.verified, now);
        if (item.decision.outcome != RelayOutcome::UnknownConnection || parts_.peers.empty()) return;
        item.destination = Destination::Request;  // possibly of another region
        if (is_peer(item.source)) item.sender = SenderClass::Relay;
    } else if (item.destination == Destination::HostMessage) {
        const auto host = relay.host(item.frame.header.connection_id);
        if (host && host->address == item.source) item.sender = SenderClass::Host;
    }
}

void ReceiveLoop::dispatch(const Item& item, Instant now) {
    if (item.destination == Destination::HostMessage || item.destination == Destination::Request)
        return pass_on(item, now);
    if (item.destination == Destination::Session) log_handshake(item);
    const bool forwarded =
        item.destination == Destination::Session && item.decision.outcome == RelayOutcome::Forwarded;
    if (!forwarded) return log_drop(item);
    outgoing_.add(item.datagram, item.decision.destination);
    parts_.traffic.bytes_out += item.datagram.size();
    if (parts_.debug && granted_log.allows_line("forward")) {
        fmt::print(stderr, "relay dataplane forward cid={} from={} to={} payload_type={} {} bytes={}\n",
                   cid_text(item.frame.header.connection_id), item.source.text(),
                   item.decision.destination.text(), type_text(item.frame.header), host_text(host_of(item)),
                   item.datagram.size());
    }
}

void ReceiveLoop::pass_on(const Item& item, Instant now) {
    bool allowed = true;  // frames that only relays send are limited by the federation
    if (item.sender == SenderClass::Host)
        allowed = shares_.take_for_host(item.frame.header.connection_id, item.source.ip, now);
    if (item.sender == SenderClass::Unknown || item.sender == SenderClass::Verifying)
        allowed = shares_.take_for_unknown(item.source.ip, now);
    if (!allowed) return;
    const bool proven =
        item.sender == SenderClass::Unknown && parts_.grants.has(ClientGrants::kAnyHost, item.source.ip, now);
    parts_.control.put(item.datagram, item.source, proven ? SenderClass::Verified : item.sender);
}

bool ReceiveLoop::is_peer(const base::SocketAddress& source) const {
    return std::find(parts_.peers.begin(), parts_.peers.end(), source) != parts_.peers.end();
}

/// Returns the host that the frame belongs to. The lookup has succeeded before.
RelayTable::Host ReceiveLoop::host_of(const Item& item) const {
    return parts_.relay
        .read([&](const RelayTable& relay) { return relay.host(item.frame.header.connection_id); })
        .value_or(RelayTable::Host());
}

/// Logs how a controller is assigned to a host.
void ReceiveLoop::log_handshake(const Item& item) const {
    const protocol::FrameHeader& header = item.frame.header;
    if (header.is(protocol::PayloadType::HsHelloRetryCookie)) {
        const auto host = host_of(item);
        if (item.source != host.address) return;
        refused_log.line("RELAYDBG cid={} host HsHelloRetryCookie matched_pending={} pending={}\n",
                         cid_text(header.connection_id), item.decision.of_candidate, host.candidates);
    } else if (item.decision.of_candidate && header.is(protocol::PayloadType::HsClientHello)) {
        refused_log.line("RELAYDBG cid={} client HsClientHello STAGED (candidate staged)\n",
                         cid_text(header.connection_id));
    }
}

void ReceiveLoop::log_drop(const Item& item) const {
    if (!refused_log.allows_line("drop")) return;
    const std::string from = item.source.text();
    if (item.destination == Destination::Drop) {
        fmt::print(stderr, "relay dataplane drop from={} reason=ingest:{}\n", from,
                   base::debug(RelayedFrame::read(item.datagram).error()));
        return;
    }
    const std::string cid = cid_text(item.frame.header.connection_id);
    if (item.decision.outcome == RelayOutcome::NoRoute) {
        const auto host = host_of(item);
        fmt::print(
            stderr,
            "RELAYDBG cid={} no_route: from={} frame_type={} pending_candidates={} client_confirmed={}\n"
            "relay dataplane drop cid={} from={} reason=no_route {}\n",
            cid, from, type_text(item.frame.header), host.candidates, host.has_client, cid, from,
            host_text(host));
    } else if (item.decision.outcome == RelayOutcome::NoCandidateNonce) {
        fmt::print(stderr,
                   "RELAYDBG cid={} client HsClientHello has NO candidate_nonce (NOT staged - reverse will "
                   "no_route!)\n",
                   cid);
    } else {
        fmt::print(stderr, "relay dataplane drop from={} reason=ingest:{}\n", from,
                   base::debug(item.decision.outcome));
    }
}

}  // namespace quillomar::pop
