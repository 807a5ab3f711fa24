#include "base/udp_socket.h"

#include <poll.h>
#include <sys/socket.h>

#include <algorithm>
#include <array>

#include "base/native_address.h"

namespace quillomar::base {
namespace {

constexpr std::size_t kSentAtOnce = 64;

/// One message for each datagram, with one part and one address.
struct MessageHeaders {
    explicit MessageHeaders(std::size_t datagrams)
        : messages(datagrams), parts(datagrams), addresses(datagrams) {
        for (std::size_t i = 0; i < datagrams; ++i) {
            msghdr& header = messages[i].msg_hdr;
            header.msg_name = addresses[i].get();
            header.msg_iov = &parts[i];
            header.msg_iovlen = 1;
        }
    }

    std::vector<mmsghdr> messages;
    std::vector<iovec> parts;
    std::vector<NativeAddress> addresses;
};

}  // namespace

struct DatagramBatch::Headers : MessageHeaders {
    using MessageHeaders::MessageHeaders;
};
struct OutgoingBatch::Headers : MessageHeaders {
    using MessageHeaders::MessageHeaders;
};

DatagramBatch::DatagramBatch(std::size_t datagrams, std::size_t bytes_each)
    : bytes_each_(bytes_each), room_(datagrams * bytes_each), headers_(std::make_unique<Headers>(datagrams)) {
    for (std::size_t i = 0; i < datagrams; ++i) {
        headers_->parts[i] = {room_.data() + i * bytes_each, bytes_each};
    }
}

DatagramBatch::~DatagramBatch() = default;
DatagramBatch::DatagramBatch(DatagramBatch&&) noexcept = default;

std::span<std::uint8_t> DatagramBatch::bytes(std::size_t index) {
    return {room_.data() + index * bytes_each_, headers_->messages[index].msg_len};
}

SocketAddress DatagramBatch::source(std::size_t index) const { return headers_->addresses[index].address(); }

OutgoingBatch::OutgoingBatch(std::size_t datagrams) : headers_(std::make_unique<Headers>(datagrams)) {}
OutgoingBatch::~OutgoingBatch() = default;
OutgoingBatch::OutgoingBatch(OutgoingBatch&&) noexcept = default;

void OutgoingBatch::add(ByteView datagram, const SocketAddress& target) {
    NativeAddress& native = headers_->addresses[added_];
    native = NativeAddress(target);
    headers_->parts[added_] = {const_cast<std::uint8_t*>(datagram.data()), datagram.size()};
    headers_->messages[added_].msg_hdr.msg_namelen = native.length;
    ++added_;
}

std::expected<UdpSocket, IoError> UdpSocket::bind(const SocketAddress& local) {
    TRY(FileDescriptor fd, open(local, SOCK_DGRAM));
    TRY_DO(bind_to(fd.get(), local));
    return UdpSocket(std::move(fd));
}

Outcome<IoError> UdpSocket::connect(const SocketAddress& peer) const {
    NativeAddress native(peer);
    if (::connect(fd(), native.get(), native.length) != 0) return fail(IoError::last());
    return {};
}

Outcome<IoError> UdpSocket::send(ByteView datagram) const {
    auto call = [&] { return ::send(fd(), datagram.data(), datagram.size(), 0); };
    TRY_DO(retry_when_ready(fd(), POLLOUT, std::nullopt, call));
    return {};
}

Outcome<IoError> UdpSocket::send_to(ByteView datagram, const SocketAddress& target) const {
    NativeAddress native(target);
    auto call = [&] {
        return ::sendto(fd(), datagram.data(), datagram.size(), 0, native.get(), native.length);
    };
    TRY_DO(retry_when_ready(fd(), POLLOUT, std::nullopt, call));
    return {};
}

std::expected<std::size_t, IoError> UdpSocket::send_some_to(std::span<const ByteView> datagrams,
                                                            const SocketAddress& target) const {
    NativeAddress native(target);
    std::array<mmsghdr, kSentAtOnce> messages;
    std::array<iovec, kSentAtOnce> parts;
    const std::size_t count = std::min(datagrams.size(), kSentAtOnce);
    for (std::size_t i = 0; i < count; ++i) {
        parts[i] = {const_cast<std::uint8_t*>(datagrams[i].data()), datagrams[i].size()};
        messages[i] = {};
        messages[i].msg_hdr.msg_name = native.get();
        messages[i].msg_hdr.msg_namelen = native.length;
        messages[i].msg_hdr.msg_iov = &parts[i];
        messages[i].msg_hdr.msg_iovlen = 1;
    }
    auto call = [&] { return ::sendmmsg(fd(), messages.data(), static_cast<unsigned>(count), 0); };
    return retry_when_ready(fd(), POLLOUT, std::nullopt, call);
}

Outcome<IoError> UdpSocket::send_all_to(std::span<const ByteView> datagrams,
                                        const SocketAddress& target) const {
    while (!datagrams.empty()) {
        TRY(std::size_t sent, send_some_to(datagrams, target));
        datagrams = datagrams.subspan(sent);
    }
    return {};
}

void UdpSocket::send(OutgoingBatch& batch,
                     const std::function<void(const SocketAddress&, const IoError&)>& failed) const {
    auto& [messages, parts, addresses] = static_cast<MessageHeaders&>(*batch.headers_);
    for (std::size_t next = 0; next < batch.added_;) {
        const auto left = static_cast<unsigned>(batch.added_ - next);
        auto call = [&] { return ::sendmmsg(fd(), &messages[next], left, 0); };
        const auto sent = retry_when_ready(fd(), POLLOUT, std::nullopt, call);
        if (!sent) failed(addresses[next].address(), sent.error());
        next += sent.value_or(1);
    }
    batch.added_ = 0;
}

std::expected<UdpSocket::Received, IoError> UdpSocket::receive_from(std::span<std::uint8_t> buffer) const {
    return receive_from(buffer, read_deadline());
}

std::expected<UdpSocket::Received, IoError> UdpSocket::receive_from(std::span<std::uint8_t> buffer,
                                                                    std::optional<Instant> deadline) const {
    while (true) {
        auto received = try_receive_from(buffer);
        if (received || received.error().kind() != IoErrorKind::WouldBlock) return received;
        TRY(bool ready, wait_until_ready(fd(), POLLIN, deadline));
        if (!ready) return fail(IoError::custom(IoErrorKind::TimedOut, "UDP receive timed out"));
    }
}

std::expected<UdpSocket::Received, IoError> UdpSocket::try_receive_from(
    std::span<std::uint8_t> buffer) const {
    NativeAddress source;
    TRY(std::size_t size, retry_interrupted([&] {
            return ::recvfrom(fd(), buffer.data(), buffer.size(), 0, source.get(), &source.length);
        }));
    return Received{size, source.address()};
}

Outcome<IoError> UdpSocket::try_receive(DatagramBatch& batch) const {
    auto& messages = batch.headers_->messages;
    for (mmsghdr& message : messages) message.msg_hdr.msg_namelen = sizeof(sockaddr_storage);
    auto count = retry_interrupted([&] {
        return ::recvmmsg(fd(), messages.data(), static_cast<unsigned>(messages.size()), 0, nullptr);
    });
    batch.received_ = count.value_or(0);
    if (!count && count.error().kind() != IoErrorKind::WouldBlock) return fail(count.error());
    return {};
}

}  // namespace quillomar::base
