#include "relay_hosts.h"

#include <fmt/format.h>

#include "base/end_process.h"
#include "protocol/handshake/handshake_records.h"

namespace quillomar::load {
namespace {

constexpr std::size_t kHostSockets = 1000;
constexpr std::size_t kAtOnce = 256;  // registrations in flight
constexpr Duration kKeepaliveInterval = 15s;

std::shared_ptr<const base::UdpSocket> socket_at(const base::IpAddress& ip) {
    auto socket = base::UdpSocket::bind({ip, 0});
    if (!socket) base::end_process("cannot open a socket: " + socket.error().message());
    (void)socket->set_receive_buffer(4 * 1024 * 1024);
    return std::make_shared<const base::UdpSocket>(*std::move(socket));
}

/// Returns a loopback address. All of 127.0.0.0/8 belongs to this machine, and the relay treats each /24 as
/// another network.
base::IpAddress own_address(std::size_t number) {
    return base::IpAddress::v4(127, static_cast<std::uint8_t>(1 + number / 250),
                               static_cast<std::uint8_t>(number % 250), 1);
}

}  // namespace

base::Thread flood_with_forgeries(const base::SocketAddress& relay) {
    return base::Thread::start("forger",
                               [relay](const std::stop_token& stop) {
                                   const testing::FakeHost host(UINT32_MAX);
                                   Bytes forged = host.registration(kRegion);
                                   forged[forged.size() - 70] ^= 1;  // a byte of the signature
                                   std::vector<std::shared_ptr<const base::UdpSocket>> sockets;
                                   for (std::size_t i = 0; i < kHostSockets; ++i)
                                       sockets.push_back(socket_at(own_address(2 * kHostSockets + i)));
                                   for (std::size_t next = 0; !stop.stop_requested(); ++next) {
                                       (void)sockets[next % kHostSockets]->send_to(forged, relay);
                                   }
                               })
        .value();
}

RelayHosts::RelayHosts(const base::SocketAddress& relay) : relay_(relay) {
    for (std::size_t i = 0; i < kHostSockets; ++i) {
        auto socket = socket_at(own_address(i));
        host_sockets_.push_back({socket, *socket->local_address()});
    }
    keepalives_ =
        base::Thread::start("keepalives", [this](const std::stop_token& stop) { keep_alive(stop); }).value();
}

Duration RelayHosts::grow_to(std::size_t count) {
    const std::size_t first = hosts_.size();
    for (std::size_t i = first; i < count; ++i) hosts_.emplace_back(i);
    const Instant started_at = base::monotonic_now();
    Bytes buffer(2000);
    for (std::size_t begin = first; begin < count; begin += kAtOnce) {
        const std::size_t end = std::min(begin + kAtOnce, count);
        for (std::size_t i = begin; i < end; ++i) {
            (void)socket_of(i).socket->send_to(hosts_[i].registration(kRegion), relay_);
        }
        // The relay answers each registration with the host's address.
        for (std::size_t i = begin; i < end; ++i) {
            const auto echo = socket_of(i).socket->receive_from(buffer, base::monotonic_now() + 5s);
            if (!echo) base::end_process(fmt::format("host {} was not registered", i));
        }
    }
    registered_ = count;
    return base::monotonic_now() - started_at;
}

void RelayHosts::keep_alive(const std::stop_token& stop) {
    for (std::size_t next = 0; !stop.stop_requested(); ++next) {
        const std::size_t count = registered_;
        if (count == 0) {
            base::sleep_until(base::monotonic_now() + 10ms, stop);
            continue;
        }
        const std::size_t host = next % count;
        const HostSocket& host_socket = socket_of(host);
        (void)host_socket.socket->send_to(hosts_[host].keepalive(kRegion, host_socket.address), relay_);
        base::sleep_until(base::monotonic_now() + kKeepaliveInterval / count, stop);
    }
}

Flow RelayHosts::connect(const Pattern& pattern) const {
    Flow flow{pattern};
    for (std::size_t i = 0; i < pattern.sessions; ++i) {
        const std::size_t index = i * (hosts_.size() / pattern.sessions);
        const testing::FakeHost& host = hosts_[index];
        const auto client = socket_at(own_address(kHostSockets + index % 100));
        protocol::CandidateNonce nonce{};
        base::put_big_endian(nonce.data(), std::uint64_t{index} + 1);

        protocol::Frame frame;
        frame.connection_id = host.connection_id;
        frame.payload_type = protocol::PayloadType::HsClientHello;
        frame.payload = protocol::build_client_hello_v3(nonce, {}, {}, {}).value();
        Bytes buffer(2000);
        const auto& host_socket = socket_of(index);
        const Instant deadline = base::monotonic_now() + 10s;
        do {  // the relay may still be busy with earlier messages
            if (base::monotonic_now() > deadline) base::end_process("a controller's first frame was lost");
            (void)client->send_to(frame.encode().value(), relay_);
        } while (!host_socket.socket->receive_from(buffer, base::monotonic_now() + 1s));
        frame.payload_type = protocol::PayloadType::HsHostHello;
        frame.payload = to_bytes(bytes_of("ZQ-HH-v2"));
        frame.payload.insert(frame.payload.end(), nonce.begin(), nonce.end());
        (void)host_socket.socket->send_to(frame.encode().value(), relay_);
        frame.payload_type = protocol::PayloadType::HsHostAuth;
        (void)host_socket.socket->send_to(frame.encode().value(), relay_);

        frame.payload_type = protocol::PayloadType::VideoChunk;
        frame.payload.resize(kDatagramSize - protocol::Frame::kHeaderLen);
        flow.lanes.push_back({host_socket.socket, relay_, frame.encode().value()});
        flow.ends.push_back(client);
    }
    return flow;
}

}  // namespace quillomar::load
