#pragma once

#include <cstdint>
#include <map>
#include <optional>

#include "base/clock.h"
#include "base/video_codec.h"

namespace quillomar::client {

/// The problem of a decoder that accepts frames but returns too few images.
struct DecoderFailure {
    enum class Kind : std::uint8_t { Stalled, Swallowing, Erroring };

    Kind kind;
    Duration elapsed;
    std::uint32_t fed;
    std::uint32_t decoded;
    std::uint32_t errors;
    bool repeated = false;  ///< the codec has had problems before
};

/// Detects H.264 and H.265 decoders that accept frames but return too few images, none at all, or errors.
class DecoderMonitor {
 public:
    /// Call this before each frame that is passed to such a decoder.
    std::optional<DecoderFailure> record_fed(Instant now);
    /// Call this if the last frame was rejected before it reached the decoder.
    void undo_record_fed();
    void output_arrived();
    void error_counted() { ++window_.errors; }
    void codec_switched(VideoCodec codec);

    /// Returns true if the current codec has produced an image in this session.
    bool has_output() const { return records_.contains(codec_) && records_.at(codec_).has_output; }

 private:
    struct Window {
        std::optional<Instant> start;
        std::uint32_t fed = 0;
        std::uint32_t output = 0;
        std::uint32_t errors = 0;
    };
    struct Record {
        bool has_output = false;
        bool reported = false;
    };

    std::optional<DecoderFailure> check(Instant now);
    Record& record() { return records_[codec_]; }

    VideoCodec codec_ = VideoCodec::Vp9;
    std::map<VideoCodec, Record> records_;
    Window window_;
    std::uint32_t fed_since_output_ = 0;
    std::optional<Instant> silent_since_;  ///< time of the first frame since the last output
};

}  // namespace quillomar::client
