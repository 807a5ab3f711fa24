#include "host/files/file_pace.h"

#include <algorithm>

namespace quillomar::host {
namespace {

constexpr Duration kTolerableQueue = 15ms;
constexpr Duration kRoundTripPeriod = 10s;
constexpr std::size_t kMinBlocks = 4;

}  // namespace

void FilePace::acknowledged(std::size_t blocks, Duration round_trip, Instant now) {
    if (now - min_round_trip_since_ >= kRoundTripPeriod) {
        previous_min_round_trip_ = min_round_trip_;
        min_round_trip_ = round_trip;
        min_round_trip_since_ = now;
    }
    min_round_trip_ = std::min(min_round_trip_, round_trip);
    min_round_trip_in_round_ = std::min(min_round_trip_in_round_, round_trip);
    round_blocks_ += blocks;
    if (round_blocks_ >= blocks_) end_round();
}

void FilePace::end_round() {
    const Duration queue = min_round_trip_in_round_ - std::min(min_round_trip_, previous_min_round_trip_);
    if (queue > kTolerableQueue) {
        starting_ = false;
        blocks_ -= blocks_ / 4;
    } else if (starting_) {
        blocks_ *= 2;
    } else if (queue < kTolerableQueue / 2) {
        blocks_ += std::max<std::size_t>(blocks_ / 8, 1);
    }
    blocks_ = std::clamp(blocks_, kMinBlocks, kMaxBlocks);
    round_blocks_ = 0;
    min_round_trip_in_round_ = Duration::max();
}

void FilePace::timed_out() {
    blocks_ = kMinBlocks;
    starting_ = true;
}

}  // namespace quillomar::host
