#include "tcp_flow.h"

#include <fmt/format.h>

#include <atomic>

#include "base/end_process.h"
#include "protocol/handshake/handshake_records.h"
#include "protocol/relay/rendezvous_reply.h"
#include "protocol/relay/rendezvous_request.h"

namespace quillomar::load {
namespace {

using protocol::PayloadType;

constexpr std::size_t kFramesAtOnce = 40;

template <typename T, typename Error>
T value_of(std::expected<T, Error> result, std::string_view what) {
    if (!result) base::end_process(fmt::format("{} failed", what));
    return *std::move(result);
}

Bytes record(ByteView frame) {
    Bytes record;
    base::ByteWriter(record).u32(static_cast<std::uint32_t>(frame.size())).bytes(frame);
    return record;
}
void send(const base::TcpStream& stream, ByteView frame) { (void)stream.write_all(record(frame)); }

Bytes frame_of(const testing::FakeHost& host, PayloadType type, Bytes payload) {
    protocol::Frame frame;
    frame.connection_id = host.connection_id;
    frame.payload_type = type;
    frame.payload = std::move(payload);
    return frame.encode().value();
}
/// Blocks until a record has arrived, and discards it.
void skip_record(const base::TcpStream& stream, std::string_view what) {
    const Instant deadline = base::monotonic_now() + 10s;
    Bytes length(4);
    const bool has_length = stream.read_exact(length, deadline).has_value();
    Bytes body(base::ByteReader(length).u32());
    if (!has_length || !stream.read_exact(body, deadline)) base::end_process(fmt::format("{} failed", what));
}

/// Requests the host for a controller. It may connect over TCP only after it has proved that it receives at
/// its address.
void request_host(const testing::FakeHost& host, const base::UdpSocket& client,
                  const base::SocketAddress& relay) {
    protocol::RendezvousRequest request;
    request.host_id = host.id;
    Bytes buffer(2000);
    for (int i = 0; i < 2; ++i) {
        (void)client.send_to(bytes_of(protocol::encode_rv1_request(request)), relay);
        const auto received =
            value_of(client.receive_from(buffer, base::monotonic_now() + 5s), "a rendezvous");
        const auto reply = protocol::parse_rendezvous_reply_parts(ByteView(buffer).first(received.size));
        request.source_cookie = value_of(reply, "a rendezvous").source_cookie;
    }
}

TcpPair connect_pair(const testing::FakeHost& host, const base::SocketAddress& relay,
                     const base::SocketAddress& tcp_relay) {
    const auto at_host = value_of(base::UdpSocket::bind({base::IpAddress::v4(127, 0, 0, 1)}), "a socket");
    const auto at_client = value_of(base::UdpSocket::bind({base::IpAddress::v4(127, 0, 0, 1)}), "a socket");
    Bytes buffer(2000);
    (void)at_host.send_to(host.registration(kRegion), relay);
    value_of(at_host.receive_from(buffer, base::monotonic_now() + 5s), "a registration");
    request_host(host, at_client, relay);

    TcpPair pair{value_of(base::TcpStream::connect(tcp_relay), "the host's leg"),
                 value_of(base::TcpStream::connect(tcp_relay), "the controller's leg")};
    send(pair.from, host.tcp_attach(kRegion, tcp_relay));
    send(pair.to, host.client_tcp_attach(kRegion, tcp_relay));
    send(pair.to, frame_of(host, PayloadType::HsClientHello,
                           protocol::build_client_hello_v3({1}, {}, {}, {}).value()));
    send(pair.to, frame_of(host, PayloadType::HsClientAuth, Bytes(100)));
    skip_record(pair.from, "a ClientHello");
    skip_record(pair.from, "a ClientAuth");
    send(pair.from, frame_of(host, PayloadType::HsHostAuth, Bytes(100)));
    skip_record(pair.to, "a HostAuth");
    return pair;
}

}  // namespace

std::vector<TcpPair> connect_through_relay(const base::SocketAddress& relay,
                                           const base::SocketAddress& tcp_relay, std::size_t count) {
    std::vector<TcpPair> pairs;
    for (std::size_t i = 0; i < count; ++i) {
        pairs.push_back(connect_pair(testing::FakeHost(1'000'000 + i), relay, tcp_relay));
        base::sleep_until(base::monotonic_now() + 100ms, {});  // requests per address are limited
    }
    return pairs;
}

std::vector<TcpPair> connect_through_proxy(const base::SocketAddress& proxy,
                                           const base::SocketAddress& backend, std::size_t count) {
    const auto listener = value_of(base::TcpListener::bind(backend), "the backend");
    std::vector<TcpPair> pairs;
    for (std::size_t i = 0; i < count; ++i) {
        auto from = value_of(base::TcpStream::connect(proxy), "a connection to the proxy");
        pairs.push_back({std::move(from), value_of(listener.accept(), "a connection of the proxy").stream});
    }
    return pairs;
}

Throughput measure(const std::vector<TcpPair>& pairs, const std::function<Duration()>& processor_time) {
    protocol::Frame frame;
    frame.payload_type = PayloadType::VideoChunk;
    frame.payload.resize(protocol::Frame::kMaxLen - protocol::Frame::kHeaderLen);
    const Bytes one = record(frame.encode().value());
    Bytes burst;
    for (std::size_t i = 0; i < kFramesAtOnce; ++i) burst.insert(burst.end(), one.begin(), one.end());

    std::atomic<std::uint64_t> counted = 0;
    std::vector<base::Thread> threads;
    for (const TcpPair& pair : pairs) {
        threads.push_back(base::Thread::start("sender", [&](const std::stop_token& stop) {
                              while (!stop.stop_requested() && pair.from.write_all(burst)) {
                              }
                          }).value());
        threads.push_back(base::Thread::start("receiver", [&] {
                              Bytes buffer(65536);
                              while (const auto received = pair.to.read(buffer)) {
                                  if (*received == 0) break;
                                  counted += *received;
                              }
                          }).value());
    }
    const Throughput throughput = sample(counted, processor_time);
    for (const TcpPair& pair : pairs) {
        pair.from.shut_down();
        pair.to.shut_down();
    }
    return throughput;
}

}  // namespace quillomar::load
