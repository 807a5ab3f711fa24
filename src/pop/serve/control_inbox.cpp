#include "pop/serve/control_inbox.h"

#include <algorithm>
#include <utility>

namespace quillomar::pop {
namespace {

constexpr std::size_t kMostOfHosts = 16384;
constexpr std::size_t kMostOfStrangers = 2048;
constexpr std::size_t kStrangersAtOnce = 32;

}  // namespace

bool ControlInbox::put(ByteView datagram, const base::SocketAddress& source, bool from_registered_host) {
    const auto has_room = [&](const Queues& queues) {
        return from_registered_host ? queues.hosts.size() < kMostOfHosts
                                    : queues.strangers.size() < kMostOfStrangers;
    };
    if (!queues_.read(has_room)) return false;  // only this thread puts: there is no less room later
    ControlDatagram copy{to_bytes(datagram), source};
    queues_.change([&](Queues& queues) {
        (from_registered_host ? queues.hosts : queues.strangers).push_back(std::move(copy));
    });
    return true;
}

void ControlInbox::wake() {
    queues_.change([](Queues& queues) { queues.woken = true; });
}

std::deque<ControlDatagram> ControlInbox::take(Instant deadline) {
    std::deque<ControlDatagram> taken;
    queues_.wait_until(deadline, [&](Queues& queues) {
        const bool any = !queues.hosts.empty() || !queues.strangers.empty();
        taken = std::exchange(queues.hosts, {});
        for (std::size_t i = 0; i < kStrangersAtOnce && !queues.strangers.empty(); ++i) {
            taken.push_back(std::move(queues.strangers.front()));
            queues.strangers.pop_front();
        }
        return std::exchange(queues.woken, false) || any;
    });
    return taken;
}

}  // namespace quillomar::pop
