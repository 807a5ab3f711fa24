#pragma once

#include <deque>

#include "base/byte_queue.h"
#include "base/clock.h"
#include "protocol/relay/tunnel_frame.h"

namespace quillomar::pop {

/// The reasons why a tunnel has ended.
enum class TunnelEnd {
    OversizedFrame = 0,
    Failure = 1,          ///< a malformed frame, or an error of the connection
    UnfinishedFrame = 2,  ///< the rest of a frame never arrived
    SlowFrame = 3,
    Timeout = 5,
    Stopped = 255,  ///< stopped by this relay
};

/// Received data that doesn't form a complete frame yet, or hasn't been processed. Each frame must be
/// complete within 5 seconds.
class TunnelFrameBuffer {
 public:
    /// Returns how many bytes append() accepts now.
    std::size_t room() const { return kCapacity - bytes_.size(); }
    void append(ByteView bytes, Instant now);

    /// Returns the next frame, or std::nullopt if it isn't complete.
    std::expected<std::optional<protocol::TunnelFrame>, TunnelEnd> next();
    /// Returns true if a frame has been incomplete for too long.
    bool is_overdue(Instant now) const;

 private:
    static constexpr std::size_t kCapacity = 24580;

    struct Arrival {
        std::size_t bytes;
        Instant at;
    };
    Instant arrival_of(std::size_t position) const;
    void drop(std::size_t count);

    base::ByteQueue bytes_;
    std::deque<Arrival> arrivals_;
};

}  // namespace quillomar::pop
