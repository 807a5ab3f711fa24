#pragma once

#include <cstddef>
#include <cstdint>

#include "base/clock.h"

namespace quillomar::host {

/// How many blocks of a file may be on the road. Whatever more there are would only queue up, and everything
/// else that the session sends would wait behind them: when acknowledgements take longer than they need to,
/// the file holds back.
class FilePace {
 public:
    /// So many blocks were acknowledged, the last of them so long after it was sent.
    void acknowledged(std::size_t blocks, Duration round_trip, Instant now);
    /// Nothing was acknowledged for too long.
    void timed_out();

    std::size_t blocks() const { return blocks_; }

 private:
    static constexpr std::size_t kMost = 256;
    void end_round();

    std::size_t blocks_ = 16;
    bool starting_ = true;  ///< it doubles until something queues up

    // A round is over when as many blocks are acknowledged as there may be on the road. Its fastest one tells
    // how long the queue is; the others may have waited for a processor.
    std::size_t round_blocks_ = 0;
    Duration round_fastest_ = Duration::max();

    // The road without a queue: the fastest of the last ten to twenty seconds.
    Duration fastest_ = Duration::max();
    Duration fastest_before_ = Duration::max();
    Instant fastest_since_{};
};

}  // namespace quillomar::host
