#include "base/udp_socket.h"

#include <netinet/in.h>
#include <netinet/udp.h>
#include <poll.h>
#include <sys/socket.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <bit>
#include <cstring>

#include "base/native_address.h"

namespace quillomar::base {
namespace {

constexpr std::size_t kSentAtOnce = 64;
constexpr std::size_t kMaxJoined = 64;
constexpr std::size_t kMaxJoinedBytes = 65000;

/// True as long as all network devices have supported segmentation offload.
std::atomic<bool> devices_cut = true;

/// The headers for the system calls: one message per datagram, with one part and one address.
struct MessageHeaders {
    explicit MessageHeaders(std::size_t datagrams)
        : messages(datagrams), parts(datagrams), addresses(datagrams) {
        for (std::size_t i = 0; i < datagrams; ++i) {
            msghdr& header = messages[i].msg_hdr;
            header.msg_name = addresses[i].get();
            header.msg_namelen = sizeof(sockaddr_storage);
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
    explicit Headers(std::size_t max_datagrams)
        : MessageHeaders(max_datagrams),
          datagrams(max_datagrams),
          joined(max_datagrams),
          latest(std::bit_ceil(2 * max_datagrams)) {}

    struct Datagram {
        ByteView bytes;
        std::size_t message;  // index of its message
    };
    /// Several datagrams that are passed to the system as one message.
    struct Joined {
        SocketAddress target;
        std::size_t each = 0;  // size of its datagrams; the last one may be smaller
        std::size_t count = 0;
        bool complete = false;
        alignas(cmsghdr) char cut[CMSG_SPACE(sizeof(std::uint16_t))];

        bool takes(std::size_t size) const {
            return !complete && size > 0 && size <= each && count < kMaxJoined &&
                   (count + 1) * each <= kMaxJoinedBytes;
        }
    };

    /// Returns the message to which a datagram for this target can be added, or a new one.
    std::size_t message_for(const SocketAddress& target, std::size_t size) {
        std::uint32_t& last = latest[place_of(target) & (latest.size() - 1)];
        // Adding to an earlier message would change the order, so only the last one is considered.
        const bool known = joins && last < messages_used && joined[last].target == target;
        if (known && joined[last].takes(size)) return last;
        last = static_cast<std::uint32_t>(messages_used);
        joined[messages_used].target = target;
        joined[messages_used].each = size;
        joined[messages_used].count = 0;
        joined[messages_used].complete = false;
        return messages_used++;
    }
    /// Returns an index for `latest`. If two targets share an index, fewer datagrams are combined.
    static std::size_t place_of(const SocketAddress& target) {
        std::uint64_t mixed = target.port;
        for (const std::uint8_t octet : target.ip.octets()) mixed = mixed * 31 + octet;
        return (mixed * 0x9E3779B97F4A7C15) >> 32;
    }
    /// Arranges the datagrams of each message in a contiguous sequence.
    void lay_out() {
        std::size_t first = 0;
        for (std::size_t i = 0; i < messages_used; ++i) {
            addresses[i] = NativeAddress(joined[i].target);
            msghdr& header = messages[i].msg_hdr;
            header = {};
            header.msg_name = addresses[i].get();
            header.msg_namelen = addresses[i].length;
            header.msg_iov = &parts[first];
            first += joined[i].count;
            if (joined[i].count > 1) set_segment_size(header, joined[i]);
        }
        for (std::size_t i = 0; i < added; ++i) {
            msghdr& header = messages[datagrams[i].message].msg_hdr;
            const ByteView bytes = datagrams[i].bytes;
            header.msg_iov[header.msg_iovlen++] = {const_cast<std::uint8_t*>(bytes.data()), bytes.size()};
        }
    }
    static void set_segment_size(msghdr& header, Joined& message) {
        header.msg_control = message.cut;
        header.msg_controllen = sizeof message.cut;
        cmsghdr* const cut = CMSG_FIRSTHDR(&header);
        cut->cmsg_level = SOL_UDP;
        cut->cmsg_type = UDP_SEGMENT;
        cut->cmsg_len = CMSG_LEN(sizeof(std::uint16_t));
        const auto each = static_cast<std::uint16_t>(message.each);
        std::memcpy(CMSG_DATA(cut), &each, sizeof each);
    }

    std::vector<Datagram> datagrams;
    std::vector<Joined> joined;
    std::vector<std::uint32_t> latest;  // last message per target, by place_of()
    std::size_t added = 0;
    std::size_t messages_used = 0;
    bool joins = devices_cut;
};

DatagramBatch::DatagramBatch(std::size_t datagrams, std::size_t bytes_each)
    : bytes_each_(bytes_each),
      buffer_(datagrams * bytes_each),
      headers_(std::make_unique<Headers>(datagrams)) {
    for (std::size_t i = 0; i < datagrams; ++i) {
        headers_->parts[i] = {buffer_.data() + i * bytes_each, bytes_each};
    }
}

DatagramBatch::~DatagramBatch() = default;

std::span<std::uint8_t> DatagramBatch::bytes(std::size_t index) {
    return {buffer_.data() + index * bytes_each_, headers_->messages[index].msg_len};
}

SocketAddress DatagramBatch::source(std::size_t index) const { return headers_->addresses[index].address(); }

OutgoingBatch::OutgoingBatch(std::size_t datagrams) : headers_(std::make_unique<Headers>(datagrams)) {}
OutgoingBatch::~OutgoingBatch() = default;

std::size_t OutgoingBatch::size() const { return headers_->added; }

void OutgoingBatch::add(ByteView datagram, const SocketAddress& target) {
    const std::size_t message = headers_->message_for(target, datagram.size());
    Headers::Joined& joined = headers_->joined[message];
    ++joined.count;
    joined.complete = datagram.size() < joined.each;
    headers_->datagrams[headers_->added++] = {datagram, message};
}

std::expected<UdpSocket, IoError> UdpSocket::bind(const SocketAddress& local) {
    TRY(FileDescriptor fd, open(local, SOCK_DGRAM));
    TRY_DO(bind_to(fd.get(), local));
    UdpSocket socket(std::move(fd));
    // Allows routers to fragment datagrams that are too large for a VPN or a mobile network. Otherwise they
    // report the MTU instead, but many firewalls drop these reports, and large datagrams never arrive.
    TRY_DO(socket.set_option(IPPROTO_IP, IP_MTU_DISCOVER, IP_PMTUDISC_DONT));
    return socket;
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
    const std::size_t count = std::min(datagrams.size(), kSentAtOnce);
    OutgoingBatch batch(count);
    for (const ByteView datagram : datagrams.first(count)) batch.add(datagram, target);
    OutgoingBatch::Headers& headers = *batch.headers_;
    headers.lay_out();
    auto call = [&] {
        return ::sendmmsg(fd(), headers.messages.data(), static_cast<unsigned>(headers.messages_used), 0);
    };
    const auto sent = retry_when_ready(fd(), POLLOUT, std::nullopt, call);
    if (const std::size_t joined = headers.joined.front().count; !sent && joined > 1) {
        // The device doesn't support segmentation, or the datagrams exceed the path's MTU. Sent separately,
        // they can be fragmented.
        if (sent.error().code() == EIO) devices_cut = false;
        for (std::size_t i = 0; i < joined; ++i) {
            const auto alone = send_to(datagrams[i], target);
            if (!alone && i == 0) return fail(alone.error());
            if (!alone) return i;
        }
        return joined;
    }
    if (!sent) return fail(sent.error());
    std::size_t datagrams_sent = 0;
    for (std::size_t i = 0; i < *sent; ++i) datagrams_sent += headers.joined[i].count;
    return datagrams_sent;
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
    OutgoingBatch::Headers& headers = *batch.headers_;
    headers.lay_out();
    for (std::size_t next = 0; next < headers.messages_used;) {
        const auto left = static_cast<unsigned>(headers.messages_used - next);
        auto call = [&] { return ::sendmmsg(fd(), &headers.messages[next], left, 0); };
        const auto sent = retry_when_ready(fd(), POLLOUT, std::nullopt, call);
        if (sent) {
            next += *sent;
            continue;
        }
        const msghdr& header = headers.messages[next].msg_hdr;
        const SocketAddress& target = headers.joined[next++].target;
        if (header.msg_iovlen == 1) {
            failed(target, sent.error());
            continue;
        }
        if (sent.error().code() == EIO) headers.joins = devices_cut = false;
        for (const iovec& part : std::span(header.msg_iov, header.msg_iovlen)) {
            const auto alone =
                send_to({static_cast<const std::uint8_t*>(part.iov_base), part.iov_len}, target);
            if (!alone) failed(target, alone.error());
        }
    }
    headers.added = headers.messages_used = 0;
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
    for (mmsghdr& filled : std::span(messages).first(batch.received_)) {
        filled.msg_hdr.msg_namelen = sizeof(sockaddr_storage);
    }
    auto count = retry_interrupted([&] {
        return ::recvmmsg(fd(), messages.data(), static_cast<unsigned>(messages.size()), 0, nullptr);
    });
    batch.received_ = count.value_or(0);
    if (!count && count.error().kind() != IoErrorKind::WouldBlock) return fail(count.error());
    return {};
}

std::optional<IpAddress> outbound_ip(const SocketAddress& peer) {
    const IpAddress any = peer.ip.is_v4() ? IpAddress() : IpAddress::v6({});
    const auto socket = UdpSocket::bind({any});
    if (!socket || !socket->connect({peer.ip, 1, peer.scope})) return std::nullopt;
    const auto local = socket->local_address();
    return local ? std::optional(local->ip) : std::nullopt;
}

}  // namespace quillomar::base
