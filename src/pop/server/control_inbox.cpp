/*
 * Buffers datagrams between the receiving and the control thread in one queue per sender class,
 * all behind one guard. put() refuses a datagram once its class is full. take() goes through the
 * classes in the order of the enum, which is the key order of the map, and leaves what exceeds the
 * limit per call for the next one.
 */
#include "pop/server/control_inbox.h"

#include <utility>

namespace quillomar::pop {
namespace {

struct Limits {
    std::size_t waiting;  ///< maximum length of the queue
    std::size_t taken;    ///< maximum number of datagrams per take()
};

Limits limits_of(SenderClass sender) {
    switch (sender) {
        case SenderClass::Host: return {16384, 16384};
        case SenderClass::Relay: return {16384, 256};
        case SenderClass::Verified:
        case SenderClass::Verifying: return {2048, 256};
        case SenderClass::Unknown: break;
    }
    return {2048, 32};
}

}  // namespace

bool ControlInbox::put(ByteView datagram, const base::SocketAddress& source, SenderClass sender) {
    const auto has_room = [&](const Queues& queues) {
        const auto queue = queues.of.find(sender);
        return queue == queues.of.end() || queue->second.size() < limits_of(sender).waiting;
    };
    if (!queues_.read(has_room)) return false;  // remains true below, because only this thread adds datagrams
    ControlDatagram copy{to_bytes(datagram), source};
    queues_.change([&](Queues& queues) { queues.of[sender].push_back(std::move(copy)); });
    return true;
}

void ControlInbox::wake() {
    queues_.change([](Queues& queues) { queues.woken = true; });
}

std::deque<ControlDatagram> ControlInbox::take(Instant deadline) {
    std::deque<ControlDatagram> taken;
    queues_.wait_until(deadline, [&](Queues& queues) {
        for (auto& [sender, waiting] : queues.of) {
            // Of 2048 waiting unknown datagrams, one call moves 32.
            for (std::size_t i = 0; i < limits_of(sender).taken && !waiting.empty(); ++i) {
                taken.push_back(std::move(waiting.front()));
                waiting.pop_front();
            }
        }
        // The exchange stands first so that the flag is cleared even if datagrams were taken.
        // Otherwise the next call could return at once with nothing.
        return std::exchange(queues.woken, false) || !taken.empty();
    });
    return taken;
}

}  // namespace quillomar::pop
