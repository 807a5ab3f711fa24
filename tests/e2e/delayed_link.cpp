#include "delayed_link.h"

#include <fcntl.h>
#include <linux/if_tun.h>
#include <net/if.h>
#include <poll.h>
#include <sys/ioctl.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>

#include "base/end_process.h"

namespace quillomar::e2e {
namespace {

constexpr std::size_t kMaxPacketSize = 2048;

/// Creates a network interface. What the network sends to it can be read from the result, and vice versa.
base::FileDescriptor plug_into(const Network& network, const std::string& link) {
    const Network::ScopedEntry visit(network);
    base::FileDescriptor end(::open("/dev/net/tun", O_RDWR | O_NONBLOCK | O_CLOEXEC));
    ifreq request{};
    std::strncpy(request.ifr_name, link.c_str(), IFNAMSIZ - 1);
    request.ifr_flags = IFF_TAP | IFF_NO_PI;
    if (::ioctl(end.get(), TUNSETIFF, &request) != 0) base::end_process("no end of a link: " + link);
    network.ip("link set " + link + " up");
    return end;
}

}  // namespace

DelayedLink::DelayedLink(const Network& network, const std::string& link, const Network& other,
                         const std::string& other_link)
    : directions_{Direction{plug_into(network, link)}, Direction{plug_into(other, other_link)}},
      thread_(base::Thread::start("delayed-link", [this] { run(); }).value()) {}

DelayedLink::~DelayedLink() {
    stop_.wake();
    thread_.join();
}

void DelayedLink::run() {
    std::array<std::uint8_t, kMaxPacketSize> room;
    while (true) {
        std::optional<Instant> next;
        for (std::size_t i = 0; i < directions_.size(); ++i) {
            auto& waiting = directions_[i].in_flight;
            for (; !waiting.empty() && waiting.front().due <= base::monotonic_now(); waiting.pop_front()) {
                const Bytes& packet = waiting.front().bytes;
                (void)!::write(directions_[1 - i].from.get(), packet.data(), packet.size());
            }
            if (!waiting.empty()) next = std::min(next.value_or(waiting.front().due), waiting.front().due);
        }
        std::array<pollfd, 3> sources = {{{stop_.fd(), POLLIN, 0},
                                          {directions_[0].from.get(), POLLIN, 0},
                                          {directions_[1].from.get(), POLLIN, 0}}};
        timespec timeout{};
        if (next) timeout.tv_nsec = std::clamp<Duration>(*next - base::monotonic_now(), 0ns, 999ms).count();
        (void)::ppoll(sources.data(), sources.size(), next ? &timeout : nullptr, nullptr);
        if (sources[0].revents != 0) return;
        const LinkProperties properties = properties_.get();
        for (Direction& direction : directions_) {
            for (ssize_t size; (size = ::read(direction.from.get(), room.data(), room.size())) > 0;)
                forward(direction, properties, ByteView(room).first(static_cast<std::size_t>(size)));
        }
    }
}

void DelayedLink::forward(Direction& direction, const LinkProperties& properties, ByteView packet) {
    if (std::uniform_real_distribution<>()(random_) < properties.loss) return;
    Instant passed = base::monotonic_now();
    if (properties.kbps != 0) {
        direction.bottleneck.set_bandwidth(std::uint64_t{properties.kbps} * 125);
        const auto through = direction.bottleneck.pass(packet.size(), passed);
        if (!through) return;
        passed = *through;
    }
    direction.in_flight.push_back({passed + properties.one_way, to_bytes(packet)});
}

}  // namespace quillomar::e2e
