#pragma once

#include <expected>
#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "base/channel.h"
#include "base/guarded.h"
#include "host/video/video_pipeline.h"

namespace quillomar::host {

/// Builds an encoder. Requests the memory for its first frame in advance.
std::expected<std::unique_ptr<codec::VideoEncoder>, std::string> build_with_memory(
    const RebuildTarget& target);

/// Builds a session's first encoder during the handshake, so that it is ready when the video starts.
///
/// Only one encoder is built, even if many controllers connect. If the first controller isn't admitted, the
/// next one can use the encoder. The memory of an ended session is also kept for the next one for a while.
class SpareEncoder {
 public:
    using Built = std::expected<std::unique_ptr<codec::VideoEncoder>, std::string>;
    using Build = std::function<Built(const RebuildTarget&)>;

    static constexpr Duration kLifetime = 10s;

    explicit SpareEncoder(Build build = build_with_memory) : build_(std::move(build)) {}

    /// Starts to build an encoder, unless there is already one.
    void prepare(const RebuildTarget& target, Instant now);
    void session_ended(Instant now) { ended_at_.set(now); }
    /// Releases the encoder and the memory if they haven't been used in time.
    void release_expired(Instant now);

    /// Returns the prepared encoder. Blocks until it is ready. If none was prepared for this video, builds a
    /// new one.
    Built take(const RebuildTarget& target);

 private:
    struct PendingEncoder {
        RebuildTarget target;
        Instant since;
        std::shared_ptr<base::Channel<Built>> result = std::make_shared<base::Channel<Built>>();
    };
    const Build build_;
    base::Guarded<std::optional<PendingEncoder>> pending_;
    base::Guarded<std::optional<Instant>> ended_at_;
};

}  // namespace quillomar::host
