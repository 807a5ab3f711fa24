#include "client/connect/relay_client.h"

#include <fmt/format.h>

#include <algorithm>

#include "protocol/frame.h"
#include "protocol/relay/address_challenge.h"

namespace quillomar::client {
namespace {

using protocol::Frame;
using protocol::PayloadType;
using transport::ConnectError;
namespace connect_error = transport::connect_error;

constexpr std::size_t kMaxAnswerSize = 1500;
constexpr Duration kGenuineAnswerTime = 500ms;  ///< time for the relay's answer after a forged one

Outcome<ConnectError> send(const base::UdpSocket& socket, const base::SocketAddress& relay,
                           std::uint64_t connection_id, PayloadType type, std::string_view payload) {
    Frame frame;
    frame.connection_id = connection_id;
    frame.payload_type = type;
    frame.timestamp_us = base::unix_time_us();
    frame.payload = to_bytes(bytes_of(payload));
    const auto encoded = frame.encode();
    if (!encoded) return fail(connect_error::Protocol{"frame encode failed"});
    if (const auto sent = socket.send_to(*encoded, relay); !sent)
        return fail(connect_error::Io{sent.error()});
    return {};
}

/// Returns the token from the relay's challenge, or std::nullopt if the datagram is something else.
std::optional<std::string> parse_challenge_token(ByteView datagram) {
    const auto frame = Frame::decode(datagram);
    if (!frame || frame->payload_type != PayloadType::StunMsg) return std::nullopt;
    return protocol::parse_address_challenge(frame->payload).transform([](auto token) {
        return std::string(token);
    });
}

}  // namespace

std::expected<RelayAddressProof, ConnectError> RelayAddressProof::offer(const base::UdpSocket& socket,
                                                                        const base::SocketAddress& relay,
                                                                        std::uint64_t connection_id) {
    TRY_DO(send(socket, relay, connection_id, PayloadType::HsClientHello, ""));
    return RelayAddressProof(socket, relay, connection_id);
}

bool RelayAddressProof::answer(ByteView datagram, const base::SocketAddress& source) {
    if (source != relay_) return false;
    const auto token = parse_challenge_token(datagram);
    if (!token) return false;
    completed_ |=
        send(*socket_, relay_, connection_id_, PayloadType::StunMsg, protocol::build_address_echo(*token))
            .has_value();
    return true;
}

void prove_address(const base::UdpSocket& socket, const base::SocketAddress& relay,
                   std::uint64_t connection_id) {
    constexpr Duration kTimeout = 1s, kRepeatAfter = 250ms;
    const Instant deadline = base::monotonic_now() + kTimeout;
    Bytes buffer(kMaxAnswerSize);
    while (base::monotonic_now() < deadline) {
        auto echo = RelayAddressProof::offer(socket, relay, connection_id);
        if (!echo) return;
        const Instant repeat_at = base::monotonic_now() + kRepeatAfter;
        while (base::monotonic_now() < repeat_at) {
            const auto received = socket.receive_from(buffer, repeat_at);
            if (!received) break;
            if (echo->answer(ByteView(buffer).first(received->size), received->source)) return;
        }
    }
}

void RelayClient::dispatch_until(Instant deadline, const std::function<bool()>& is_done) const {
    Bytes buffer(kMaxAnswerSize);
    while (!is_done()) {
        if (base::monotonic_now() >= deadline) return discard_pending_datagrams();
        const auto received = socket_.receive_from(buffer, deadline);
        if (!received) return;
        (void)is_for_listener(ByteView(buffer).first(received->size), received->source);
    }
}

std::expected<Bytes, ConnectError> RelayClient::ask(ByteView request, const Answer& answer,
                                                    const Verification& verify) {
    discard_pending_datagrams();
    Instant deadline = base::monotonic_now() + timeout_;
    Instant requested_at{}, repeat_at{};
    Bytes buffer(kMaxAnswerSize);
    std::optional<base::SocketAddress> unknown_source;
    std::optional<ConnectError> invalid;
    while (true) {
        if (base::monotonic_now() >= repeat_at) {
            if (const auto sent = socket_.send_to(request, relay_); !sent)
                return fail(connect_error::Io{sent.error()});
            requested_at = base::monotonic_now();
            repeat_at = requested_at + answer.repeat_after;
        }
        (void)base::wait_for_input({socket_.fd()}, std::min(deadline, repeat_at), stop_);
        const auto received = socket_.try_receive_from(buffer);
        if (received) {
            const ByteView datagram = ByteView(buffer).first(received->size);
            const bool handled = is_for_listener(datagram, received->source);
            if (!handled && received->source != relay_) {
                // for example a host that has already been notified of this controller
                unknown_source = received->source;
            } else if (!handled && text_of(datagram).starts_with("ZQ-RV1 ")) {
                if (!round_trip_) round_trip_ = base::monotonic_now() - requested_at;
                stop_ = {};
                const auto verified = verify(datagram);
                if (verified) return to_bytes(datagram);
                if (!invalid) deadline = std::min(deadline, base::monotonic_now() + kGenuineAnswerTime);
                invalid = verified.error();
            }  // otherwise it is a late answer to the NAT probe
        } else if (!received.error().is_timeout()) {
            return fail(connect_error::Rendezvous{
                fmt::format("waiting for {}: {}", answer.awaited, received.error().message())});
        }
        if (base::monotonic_now() < deadline && !stop_.stop_requested()) continue;
        if (invalid) return fail(*invalid);
        if (unknown_source) {
            return fail(connect_error::Rendezvous{
                fmt::format("{} from unexpected source: {}", answer.name, unknown_source->text())});
        }
        return fail(
            connect_error::Rendezvous{fmt::format("waiting for {}: UDP receive timed out", answer.awaited)});
    }
}

bool RelayClient::is_for_listener(ByteView datagram, const base::SocketAddress& source) const {
    return std::ranges::any_of(listeners_,
                               [&](const Listener& listener) { return listener(datagram, source); });
}

void RelayClient::discard_pending_datagrams() const {
    constexpr int kMaxDatagrams = 1000;  // limited, so that a flood of datagrams can't block the controller
    Bytes buffer(kMaxAnswerSize);
    for (int i = 0; i < kMaxDatagrams; ++i) {
        const auto leftover = socket_.try_receive_from(buffer);
        if (!leftover) return;
        (void)is_for_listener(ByteView(buffer).first(leftover->size), leftover->source);
    }
}

}  // namespace quillomar::client
