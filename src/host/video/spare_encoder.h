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

/// Builds an encoder, with all the memory that its first picture will take.
std::expected<std::unique_ptr<codec::VideoEncoder>, std::string> build_with_memory(
    const RebuildTarget& target);

/// Builds a session's first encoder while its controller is still shaking hands, which is done sooner.
///
/// However many controllers come, it builds one. If the first isn't let in, the encoder is there for the
/// next. And so is the memory of a session that has ended.
class SpareEncoder {
 public:
    using Built = std::expected<std::unique_ptr<codec::VideoEncoder>, std::string>;
    using Build = std::function<Built(const RebuildTarget&)>;

    static constexpr Duration kKept = 10s;

    explicit SpareEncoder(Build build = build_with_memory) : build_(std::move(build)) {}

    /// Begins to build one, unless there is one or it is being built.
    void prepare(const RebuildTarget& target, Instant now);
    void session_ended(Instant now) { ended_at_.set(now); }
    /// Gives up what nobody has taken in time.
    void tidy(Instant now);

    /// The spare one, as soon as it is ready; a new one when there is none for this picture.
    Built take(const RebuildTarget& target);

 private:
    struct Order {
        RebuildTarget target;
        Instant since;
        std::shared_ptr<base::Channel<Built>> result = std::make_shared<base::Channel<Built>>();
    };
    const Build build_;
    base::Guarded<std::optional<Order>> order_;
    base::Guarded<std::optional<Instant>> ended_at_;
};

}  // namespace quillomar::host
