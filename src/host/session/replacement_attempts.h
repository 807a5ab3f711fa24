#pragma once

#include <cstdint>
#include <map>
#include <mutex>
#include <optional>
#include <utility>

#include "base/clock.h"
#include "base/socket_address.h"

namespace quillomar::host {

/// Slows down whoever tries to take over a session and fails. One for all sessions; any thread may call it.
class ReplacementAttempts {
 public:
    /// How long this source must still wait before its next attempt at the session.
    std::optional<Duration> throttled(std::uint64_t connection_id, const base::IpAddress& source,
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
