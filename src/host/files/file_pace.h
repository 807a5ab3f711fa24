#pragma once

#include <cstddef>
#include <cstdint>

#include "base/clock.h"

namespace quillomar::host {

/// Limits the number of blocks in flight. More blocks than the network can carry would only form a queue, and
/// delay all other data of the session. The limit therefore decreases when acknowledgements take longer than
/// necessary.
class FilePace {
 public:
    /// Records the acknowledgement of this many blocks, and the round trip time of the last one.
    void acknowledged(std::size_t blocks, Duration round_trip, Instant now);
    /// Starts again with a low limit, after a time without acknowledgements.
    void timed_out();

    std::size_t blocks() const { return blocks_; }

 private:
    static constexpr std::size_t kMaxBlocks = 256;
    void end_round();

    std::size_t blocks_ = 16;
    bool starting_ = true;  ///< the limit doubles until there is a queue

    // A round ends when as many blocks have been acknowledged as can be in flight. The length of the queue is
    // derived from the shortest round trip, because the others may have waited for a processor.
    std::size_t round_blocks_ = 0;
    Duration min_round_trip_in_round_ = Duration::max();

    // Round trip time without a queue: the minimum of the last 10 to 20 seconds.
    Duration min_round_trip_ = Duration::max();
    Duration previous_min_round_trip_ = Duration::max();
    Instant min_round_trip_since_{};
};

}  // namespace quillomar::host
