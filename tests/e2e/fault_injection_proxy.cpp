#include "fault_injection_proxy.h"

#include <poll.h>

#include "base/testing/loopback.h"
#include "protocol/frame.h"

namespace quillomar::e2e {
namespace {

constexpr int kForgeriesAtOnce = 20;
constexpr std::size_t kAddressed = 28;  // size of the IP and UDP headers

std::shared_ptr<base::UdpSocket> open_socket() {
    auto socket = std::make_shared<base::UdpSocket>(testing::loopback_socket());
    (void)socket->set_receive_buffer(4 << 20);
    return socket;
}

}  // namespace

FaultInjectionProxy::FaultInjectionProxy(const std::string& host, const NetworkFaults& faults)
    : host_(base::SocketAddress::parse(host).value()),
      faults_(faults),
      front_(open_socket()),
      forging_socket_(open_socket()),
      thread_(base::Thread::start("fault-proxy", [this] { run(); }).value()) {}

FaultInjectionProxy::~FaultInjectionProxy() {
    stop_.wake();
    thread_.join();
}

void FaultInjectionProxy::run() {
    Bytes room(65536);
    while (true) {
        std::vector<pollfd> sources = {{stop_.fd(), POLLIN, 0}, {front_->fd(), POLLIN, 0}};
        for (const auto& [controller, socket] : towards_host_) sources.push_back({socket->fd(), POLLIN, 0});
        const bool idle = in_flight_.empty() && !faults_.download;
        (void)::poll(sources.data(), sources.size(), idle ? -1 : 1);
        if (sources[0].revents != 0) return;
        for (auto* bottleneck : {&to_host_, &to_controllers_})
            bottleneck->set_bandwidth(std::uint64_t{kbps_} * 125);
        if (faults_.download) {
            download_.run(to_controllers_, base::monotonic_now());
            downloaded_bytes_ = download_.bytes();
        }

        while (const auto received = front_->try_receive_from(room)) {
            Socket& socket = towards_host_[received->source];
            if (!socket) socket = open_socket();
            forward(socket, host_, ByteView(room).first(received->size));
        }
        for (const auto& [controller, socket] : towards_host_) {
            while (const auto received = socket->try_receive_from(room))
                forward(front_, controller, ByteView(room).first(received->size));
        }
        send_due(base::monotonic_now());
    }
}

void FaultInjectionProxy::forward(const Socket& from, const base::SocketAddress& to, ByteView datagram) {
    if (happens(faults_.forgeries)) forge(from, to, datagram);
    if (happens(faults_.loss)) return;
    for (int copies = happens(faults_.duplicates) ? 2 : 1; copies > 0; --copies) {
        Instant passed = base::monotonic_now();
        if (kbps_ != 0) {
            testing::Bottleneck& bottleneck = from == front_ ? to_controllers_ : to_host_;
            const auto through = bottleneck.pass(datagram.size() + kAddressed, passed);
            if (!through) continue;
            passed = *through;
        }
        const auto jitter = std::chrono::duration_cast<Duration>(faults_.jitter *
                                                                 std::uniform_real_distribution<>()(random_));
        in_flight_.push({passed + faults_.delay + jitter, from, to, to_bytes(datagram)});
    }
}

/// Half of the forged datagrams are real ones with small changes, and the others are random. Handshakes
/// aren't forged, because the peers can't verify each other until they are complete.
void FaultInjectionProxy::forge(const Socket& from, const base::SocketAddress& to, ByteView datagram) {
    const auto real = protocol::Frame::decode(datagram);
    if (!real || (real->flags & protocol::Frame::kFlagEncrypted) == 0) return;
    for (int i = 0; i < kForgeriesAtOnce; ++i) {
        protocol::Frame forged = *real;
        if (i % 2 == 0) {
            constexpr protocol::PayloadType kTypes[] = {
                protocol::PayloadType::ControlClose,   protocol::PayloadType::HsClientHello,
                protocol::PayloadType::HsClientAuth,   protocol::PayloadType::HsChunk,
                protocol::PayloadType::AuthPassword,   protocol::PayloadType::VideoChunk,
                protocol::PayloadType::InputEvent,     protocol::PayloadType::InputAck,
                protocol::PayloadType::VideoRepair,    protocol::PayloadType::ControlPing,
                protocol::PayloadType::ControlHostInfo};
            forged.payload_type = kTypes[random_() % std::size(kTypes)];
            forged.seq += random_() % 1000;
            forged.payload.resize(random_() % 1000);
            for (std::uint8_t& byte : forged.payload) byte = static_cast<std::uint8_t>(random_());
        } else if (!forged.payload.empty()) {
            forged.payload[random_() % forged.payload.size()] ^= 1;
        }
        const Bytes bytes = forged.encode().value();
        (void)(i % 4 < 2 ? from : forging_socket_)->send_to(bytes, to);
    }
}

void FaultInjectionProxy::send_due(Instant now) {
    for (; !in_flight_.empty() && in_flight_.top().due <= now; in_flight_.pop()) {
        const Datagram& datagram = in_flight_.top();
        (void)datagram.from->send_to(datagram.bytes, datagram.to);
    }
}

}  // namespace quillomar::e2e
