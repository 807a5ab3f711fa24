#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>

#include "codec/encoder_settings.h"

namespace quillomar::codec {

/// Chooses how coarse each frame of an H.264 or H.265 stream is. Small changes are sharp at once. Large ones
/// come as coarse as a second's worth of the bitrate asks for, and are sharpened as soon as there is room:
/// band by band where frames must stay small, and between the bands there is room for what is typed.
///
/// With each 6 that a quantizer grows, a frame keeps half of its detail.
class H26xRateControl {
 public:
    /// `blocks`: how many a whole picture has.
    H26xRateControl(std::size_t blocks, const EncoderSettings& settings) : blocks_(blocks) { set(settings); }

    void set(const EncoderSettings& settings);

    enum class Need : std::uint8_t {
        Optional,  ///< the frame may be left out
        Frame,
        Keyframe,
    };
    /// The part of the picture that is to be sharpened. What hasn't changed outside it stays as it is.
    struct Band {
        double top = 0;  ///< in parts of the picture's height
        double bottom = 1;
        int quantizer_outside = 0;
        bool whole() const { return top <= 0 && bottom >= 1; }
        bool empty() const { return bottom <= top; }
    };
    struct Plan {
        int quantizer;
        bool sharpens = false;  ///< what hasn't changed
        Band band = {};
    };
    /// How to encode the next frame, in which so many blocks differ from the frame before it; nothing when it
    /// is better left out: the bitrate is used up, or it would add nothing.
    std::optional<Plan> plan(std::int64_t now_ms, std::size_t changed_blocks, Need need);
    /// How to encode a keyframe again that has got so large; nothing where it may stay like that.
    std::optional<Plan> plan_again(const Plan& plan, std::size_t bytes) const;
    /// Returns true on a slow network, where fewer bytes are worth more processor time.
    bool thorough() const { return thorough_; }
    /// What became of the plan.
    void encoded(const Plan& plan, std::size_t bytes);

 private:
    int affordable_quantizer() const;
    double bytes_of_picture(int quantizer) const;
    Band next_band(int quantizer) const;

    std::size_t blocks_;
    double bytes_per_second_ = 0;
    double most_bytes_ = 0;  ///< in a frame
    int coarsest_ = 0;
    int finest_ = 0;
    bool thorough_ = false;

    double backlog_ = 0;  ///< bytes that were sent ahead of the bitrate
    std::int64_t now_ms_ = 0;
    std::size_t changed_ = 0;        ///< blocks, since the last encoded frame
    bool keyframe_ = false;          ///< is planned
    std::size_t last_bytes_ = 0;     ///< of the last frame that was no keyframe
    int shown_ = 0;                  ///< quantizer of the coarsest part of the picture
    double sharpened_to_ = 0;        ///< above it the picture is finer already
    bool sharpened_last_ = false;    ///< a band of it
    std::size_t picture_bytes_ = 0;  ///< size of the last large change, scaled to the whole picture
    int picture_quantizer_ = 0;
};

}  // namespace quillomar::codec
