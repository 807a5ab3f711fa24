#pragma once

#include <cstdint>
#include <map>
#include <mutex>
#include <optional>
#include <utility>

#include "base/clock.h"
#include "base/socket_address.h"

namespace quillomar::host {

/// Throttles peers that try to take over a session and fail. Shared by all sessions. Thread-safe.
class ReplacementAttempts {
 public:
    /// Returns how long this source must wait before its next attempt. Returns std::nullopt if it needn't
    /// wait.
    std::optional<Duration> required_delay(std::uint64_t connection_id, const base::IpAddress& source,
                                           Instant now);
    void failed(std::uint64_t connection_id, const base::IpAddress& source, Instant now);
    void succeeded(std::uint64_t connection_id, const base::IpAddress& source);

 private:
    struct Attempts {
        Instant not_before;
        Instant last;
        std::uint32_t failures = 0;
    };

    std::mutex attempts_lock_;
    std::map<std::pair<std::uint64_t, base::IpAddress>, Attempts> attempts_;
};

}  // namespace quillomar::host
