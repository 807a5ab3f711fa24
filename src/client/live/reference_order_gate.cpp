#include "client/live/reference_order_gate.h"

namespace quillomar::client {

GateOutcome ReferenceOrderGate::offer(HeldFrame frame, Instant, bool) {
    ready_.push_back(std::move(frame));
    return {};
}

GateOutcome ReferenceOrderGate::poll(Instant, const std::vector<std::uint64_t>&) { return {}; }

GateOutcome ReferenceOrderGate::give_up_now() {
    GateOutcome outcome{.flushed = ready_.size(), .keyframe_needed = true};
    ready_.clear();
    return outcome;
}

}  // namespace quillomar::client
