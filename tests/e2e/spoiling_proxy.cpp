#include "spoiling_proxy.h"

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

SpoilingProxy::SpoilingProxy(const std::string& host, const Spoiling& spoiling)
    : host_(base::SocketAddress::parse(host).value()),
      spoiling_(spoiling),
      front_(open_socket()),
      stranger_(open_socket()),
      thread_(base::Thread::start("spoiling-proxy", [this] { run(); }).value()) {}

SpoilingProxy::~SpoilingProxy() {
    stop_.wake();
    thread_.join();
}

void SpoilingProxy::run() {
    Bytes room(65536);
    while (true) {
        std::vector<pollfd> sources = {{stop_.fd(), POLLIN, 0}, {front_->fd(), POLLIN, 0}};
        for (const auto& [controller, socket] : towards_host_) sources.push_back({socket->fd(), POLLIN, 0});
        const bool idle = on_the_way_.empty() && !spoiling_.download;
        (void)::poll(sources.data(), sources.size(), idle ? -1 : 1);
        if (sources[0].revents != 0) return;
        for (auto* way : {&to_host_, &to_controllers_}) way->carry(std::uint64_t{kbps_} * 125);
        if (spoiling_.download) {
            download_.run(to_controllers_, base::monotonic_now());
            downloaded_bytes_ = download_.bytes();
        }

        while (const auto received = front_->try_receive_from(room)) {
            Socket& socket = towards_host_[received->source];
            if (!socket) socket = open_socket();
            take(socket, host_, ByteView(room).first(received->size));
        }
        for (const auto& [controller, socket] : towards_host_) {
            while (const auto received = socket->try_receive_from(room))
                take(front_, controller, ByteView(room).first(received->size));
        }
        send_due(base::monotonic_now());
    }
}

void SpoilingProxy::take(const Socket& from, const base::SocketAddress& to, ByteView datagram) {
    if (happens(spoiling_.forgeries)) forge(from, to, datagram);
    if (happens(spoiling_.loss)) return;
    for (int copies = happens(spoiling_.duplicates) ? 2 : 1; copies > 0; --copies) {
        Instant passed = base::monotonic_now();
        if (kbps_ != 0) {
            testing::Bottleneck& way = from == front_ ? to_controllers_ : to_host_;
            const auto through = way.pass(datagram.size() + kAddressed, passed);
            if (!through) continue;
            passed = *through;
        }
        const auto jitter = std::chrono::duration_cast<Duration>(spoiling_.jitter *
                                                                 std::uniform_real_distribution<>()(random_));
        on_the_way_.push({passed + spoiling_.delay + jitter, from, to, to_bytes(datagram)});
    }
}

/// Half of the forged datagrams are real ones with small changes, and the others are random. Handshakes
/// aren't forged, because the peers can't verify each other until they are complete.
void SpoilingProxy::forge(const Socket& from, const base::SocketAddress& to, ByteView datagram) {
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
        (void)(i % 4 < 2 ? from : stranger_)->send_to(bytes, to);
    }
}

void SpoilingProxy::send_due(Instant now) {
    for (; !on_the_way_.empty() && on_the_way_.top().due <= now; on_the_way_.pop()) {
        const Datagram& datagram = on_the_way_.top();
        (void)datagram.from->send_to(datagram.bytes, datagram.to);
    }
}

}  // namespace quillomar::e2e
