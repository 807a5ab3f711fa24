#include "host/input/input_sequencer.h"

namespace quillomar::host {
namespace {

constexpr std::size_t kMaxWaiting = 256;
constexpr Duration kMaxWait = 8s;

}  // namespace

InputSequencer::Due InputSequencer::add(protocol::InputEventPacket event, Instant now) {
    const std::uint64_t id = event.event_id;
    if (id >= next_id_) waiting_.try_emplace(id, Waiting{std::move(event), now});

    Due due;
    while (!waiting_.empty()) {
        const auto first = waiting_.begin();
        if (first->first != next_id_) {
            const bool give_up = waiting_.size() > kMaxWaiting || now - first->second.since >= kMaxWait;
            if (!give_up) break;
            due.some_lost = true;
        }
        next_id_ = first->first + 1;
        due.events.push_back(std::move(first->second.event));
        waiting_.erase(first);
    }
    return due;
}

}  // namespace quillomar::host
