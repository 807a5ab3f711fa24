#include "client/video/decoder_output_watch.h"

#include <utility>

namespace quillomar::client {
namespace {

constexpr std::uint32_t kStalledFrames = 20;
constexpr Duration kStalledFor = 1500ms;
constexpr Duration kWindow = 3s;
constexpr std::uint32_t kSwallowedFrames = 30;
constexpr std::uint32_t kManyErrors = 3;

}  // namespace

std::optional<DecoderTrouble> DecoderOutputWatch::record_fed(Instant now) {
    auto trouble = look(now);
    ++window_.fed;
    ++fed_since_output_;
    if (!silent_since_) silent_since_ = now;
    if (trouble) trouble->repeated = std::exchange(record().reported, true);
    return trouble;
}

std::optional<DecoderTrouble> DecoderOutputWatch::look(Instant now) {
    using enum DecoderTrouble::Kind;
    if (has_output() && fed_since_output_ >= kStalledFrames && now - *silent_since_ >= kStalledFor) {
        const DecoderTrouble stalled{.kind = Stalled,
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
    return DecoderTrouble{.kind = swallowing ? Swallowing : Erroring,
                          .elapsed = now - *past.start,
                          .fed = past.fed,
                          .decoded = past.output,
                          .errors = past.errors};
}

void DecoderOutputWatch::feed_forgotten() {
    if (fed_since_output_ < 2) silent_since_.reset();
    if (window_.fed > 0) --window_.fed;
    if (fed_since_output_ > 0) --fed_since_output_;
}

void DecoderOutputWatch::output_arrived() {
    ++window_.output;
    record().has_output = true;
    fed_since_output_ = 0;
    silent_since_.reset();
}

void DecoderOutputWatch::codec_switched(VideoCodec codec) {
    codec_ = codec;
    window_ = {};
    fed_since_output_ = 0;
    silent_since_.reset();
}

}  // namespace quillomar::client
