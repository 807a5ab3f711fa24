#pragma once

#include <deque>

#include "base/byte_queue.h"
#include "base/clock.h"
#include "protocol/relay/tunnel_frame.h"

namespace quillomar::pop {

/// Why a tunnel has ended.
enum class TunnelEnd {
    OversizedFrame = 0,
    Failure = 1,          ///< a malformed frame, or the connection itself
    UnfinishedFrame = 2,  ///< the rest of a frame never came
    SlowFrame = 3,
    Timeout = 5,
    Stopped = 255,  ///< by this relay
};
DEBUG_ENUM(TunnelEnd, OversizedFrame, Failure, UnfinishedFrame, SlowFrame, Timeout, Stopped)

/// What has come through a tunnel and isn't a whole frame yet, or hasn't been looked at. A peer has 5 seconds
/// for each frame.
class TunnelFrameBuffer {
 public:
    /// How many bytes append() takes now.
    std::size_t room() const { return kCapacity - bytes_.size(); }
    void append(ByteView bytes, Instant now);

    /// The next frame, or nothing as long as it isn't whole.
    std::expected<std::optional<protocol::TunnelFrame>, TunnelEnd> next();
    /// Whether a frame has been waiting for its end for too long.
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
