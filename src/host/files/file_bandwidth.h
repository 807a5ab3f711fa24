#pragma once

#include <cstdint>

#include "base/clock.h"

namespace quillomar::host {

/// Decides how much of the bandwidth files use, so that they hardly delay other data of the session. Not
/// thread-safe.
class FileBandwidth {
 public:
    /// `sent_bytes` is the number of bytes that the session has sent so far, including other data.
    explicit FileBandwidth(std::uint64_t sent_bytes) : sent_bytes_(sent_bytes) {}

    /// Returns how many bytes can be sent now. FileService::allow() explains the first two parameters. Files
    /// get a fifth of a path that other data fills.
    std::uint64_t available(std::uint64_t allowance, std::uint64_t path_bytes_per_second,
                            std::uint64_t sent_bytes, Instant now);
    /// Returns the time of the next call after available() has returned 0.
    Instant next_due() const;

 private:
    std::uint64_t sent_bytes_;
    Instant path_free_at_;       ///< time at which a slow path has carried everything that was sent
    Instant next_shared_block_;  ///< time of the next block while other data fills the path
};

}  // namespace quillomar::host
