#include "client/video/decoder_monitor.h"

#include <utility>

namespace quillomar::client {
namespace {

constexpr std::uint32_t kStalledFrames = 20;
constexpr Duration kStalledFor = 1500ms;
constexpr Duration kWindow = 3s;
constexpr std::uint32_t kSwallowedFrames = 30;
constexpr std::uint32_t kManyErrors = 3;

}  // namespace

std::optional<DecoderFailure> DecoderMonitor::record_fed(Instant now) {
    auto failure = check(now);
    ++window_.fed;
    ++fed_since_output_;
    if (!silent_since_) silent_since_ = now;
    if (failure) failure->repeated = std::exchange(record().reported, true);
    return failure;
}

std::optional<DecoderFailure> DecoderMonitor::check(Instant now) {
    using enum DecoderFailure::Kind;
    if (has_output() && fed_since_output_ >= kStalledFrames && now - *silent_since_ >= kStalledFor) {
        const DecoderFailure stalled{.kind = Stalled,
                                     .elapsed = now - *silent_since_,
                                     .fed = fed_since_output_,
                                     .decoded = 0,
                                     .errors = window_.errors};
        window_ = {.start = now};
        fed_since_output_ = 0;
        silent_since_.reset();
        return stalled;
    }
    if (!window_.start) window_.start = now;
    if (now - *window_.start < kWindow) return std::nullopt;

    const Window past = std::exchange(window_, {.start = now});
    const bool swallowing = past.errors == 0 && past.fed >= kSwallowedFrames;
    if (2 * past.output >= past.fed || (!swallowing && past.errors < kManyErrors)) return std::nullopt;
    return DecoderFailure{.kind = swallowing ? Swallowing : Erroring,
                          .elapsed = now - *past.start,
                          .fed = past.fed,
                          .decoded = past.output,
                          .errors = past.errors};
}

void DecoderMonitor::undo_record_fed() {
    if (fed_since_output_ < 2) silent_since_.reset();
    if (window_.fed > 0) --window_.fed;
    if (fed_since_output_ > 0) --fed_since_output_;
}

void DecoderMonitor::output_arrived() {
    ++window_.output;
    record().has_output = true;
    fed_since_output_ = 0;
    silent_since_.reset();
}

void DecoderMonitor::codec_switched(VideoCodec codec) {
    codec_ = codec;
    window_ = {};
    fed_since_output_ = 0;
    silent_since_.reset();
}

}  // namespace quillomar::client
