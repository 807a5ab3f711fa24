#include "pop/server/control_inbox.h"

#include <algorithm>
#include <utility>

namespace quillomar::pop {
namespace {

/// For each SenderClass: the length of the queue, and the maximum number of datagrams per take().
struct Limits {
    std::size_t waiting;
    std::size_t taken;
};
constexpr std::array<Limits, 5> kLimits = {
    {{16384, 16384}, {16384, 256}, {2048, 256}, {2048, 256}, {2048, 32}}};

}  // namespace

bool ControlInbox::put(ByteView datagram, const base::SocketAddress& source, SenderClass sender) {
    const auto index = static_cast<std::size_t>(sender);
    const auto has_room = [&](const Queues& queues) {
        return queues.of[index].size() < kLimits[index].waiting;
    };
    if (!queues_.read(has_room)) return false;  // remains true below, because only this thread adds datagrams
    ControlDatagram copy{to_bytes(datagram), source};
    queues_.change([&](Queues& queues) { queues.of[index].push_back(std::move(copy)); });
    return true;
}

void ControlInbox::wake() {
    queues_.change([](Queues& queues) { queues.woken = true; });
}

std::deque<ControlDatagram> ControlInbox::take(Instant deadline) {
    std::deque<ControlDatagram> taken;
    queues_.wait_until(deadline, [&](Queues& queues) {
        for (std::size_t sender = 0; sender < queues.of.size(); ++sender) {
            std::deque<ControlDatagram>& waiting = queues.of[sender];
            for (std::size_t i = 0; i < kLimits[sender].taken && !waiting.empty(); ++i) {
                taken.push_back(std::move(waiting.front()));
                waiting.pop_front();
            }
        }
        return std::exchange(queues.woken, false) || !taken.empty();
    });
    return taken;
}

}  // namespace quillomar::pop
