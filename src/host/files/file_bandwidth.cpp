#include "host/files/file_bandwidth.h"

#include <algorithm>
#include <utility>

#include "protocol/files/file_messages.h"

namespace quillomar::host {
namespace {

/// Maximum time for which files may delay other data, such as typed text, on a slow path.
constexpr Duration kMaxQueueDelay = 10ms;
/// The session keeps the queue of the path shorter than this.
constexpr Duration kLongestQueue = 100ms;
/// Rate during congestion. Transfers would time out without any data.
constexpr std::uint64_t kMinBytesPerSecond = 10'000;

Duration time_to_carry(std::uint64_t bytes, std::uint64_t bytes_per_second) {
    return Duration(bytes * 1'000'000'000 / bytes_per_second);
}

}  // namespace

std::uint64_t FileBandwidth::available(std::uint64_t allowance, std::uint64_t path_bytes_per_second,
                                       std::uint64_t sent_bytes, Instant now) {
    const std::uint64_t sent = sent_bytes - std::exchange(sent_bytes_, sent_bytes);
    if (allowance > 0 && path_bytes_per_second == 0) return allowance;
    if (allowance > 0) {
        path_free_at_ = std::max(path_free_at_, now) + time_to_carry(sent, path_bytes_per_second);
        path_free_at_ = std::min(path_free_at_, now + kLongestQueue);
        const Duration free = now + kMaxQueueDelay - path_free_at_;
        if (free > Duration::zero())
            return std::min(allowance,
                            path_bytes_per_second * static_cast<std::uint64_t>(free / 1us) / 1'000'000);
    } else {
        path_free_at_ = now + kLongestQueue;  // congestion
    }
    if (now < next_shared_block_) return 0;
    const std::uint64_t share = std::max(path_bytes_per_second / 5, kMinBytesPerSecond);
    next_shared_block_ = now + time_to_carry(protocol::FileBlock::kMaxDataLen, share);
    return 1;  // one block
}

Instant FileBandwidth::next_due() const {
    // Transfers must use all of a free path. Otherwise the session wouldn't notice that it has become faster.
    return std::min(path_free_at_ - kMaxQueueDelay / 2, next_shared_block_);
}

}  // namespace quillomar::host
