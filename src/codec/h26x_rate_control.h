#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>

#include "codec/encoder_settings.h"

namespace quillomar::codec {

/// Chooses the quantizer for each frame of an H.264 or H.265 stream.
///
/// Small changes are sharp immediately. Large changes are first encoded as coarsely as the bitrate requires,
/// and sharpened in later frames when there is bandwidth left. If frames must stay small, the picture is
/// sharpened in horizontal bands. Between two bands, new changes such as typed text are sent first.
///
/// Increasing the quantizer by 6 halves the detail that a frame keeps.
class H26xRateControl {
 public:
    /// `blocks`: number of blocks in a whole video frame.
    H26xRateControl(std::size_t blocks, const EncoderSettings& settings) : blocks_(blocks) { set(settings); }

    void set(const EncoderSettings& settings);

    enum class Need : std::uint8_t {
        Optional,  ///< the frame may be skipped
        Frame,
        Keyframe,
    };
    /// The part of the picture that is sharpened next. Outside of it, only changes are encoded.
    struct Band {
        double top = 0;  ///< fraction of the picture's height
        double bottom = 1;
        int quantizer_outside = 0;
        bool whole() const { return top <= 0 && bottom >= 1; }
        bool empty() const { return bottom <= top; }
    };
    struct Plan {
        int quantizer;
        bool sharpens = false;  ///< also improves the parts that haven't changed
        Band band = {};
    };
    /// Returns how to encode the next frame. `changed_blocks` is the number of blocks that differ from the
    /// previous frame. Returns std::nullopt if the frame should be skipped, because the bitrate is used up or
    /// the frame wouldn't improve the picture.
    std::optional<Plan> plan(std::int64_t now_ms, std::size_t changed_blocks, Need need);
    /// Returns how to encode a keyframe again that was too large, or std::nullopt if its size is acceptable.
    std::optional<Plan> plan_again(const Plan& plan, std::size_t bytes) const;
    /// Returns true on a slow network, where it pays to spend more processor time in order to save bytes.
    bool thorough() const { return thorough_; }
    /// Returns false if a keyframe could make the picture coarser than it is, as on a slow network.
    /// `changed_blocks` is the number of blocks that differ from the previous frame.
    bool can_afford_keyframe(std::size_t changed_blocks) const;
    /// Records the size of the frame that was encoded with this plan.
    void encoded(const Plan& plan, std::size_t bytes);

 private:
    int affordable_quantizer() const;
    double bytes_of_picture(int quantizer) const;
    double bytes_to_sharpen(int quantizer) const;
    Band next_band(int quantizer) const;

    std::size_t blocks_;
    double bytes_per_second_ = 0;
    double max_bytes_ = 0;  ///< maximum size of a frame
    int max_quantizer_ = 0;
    int min_quantizer_ = 0;
    bool thorough_ = false;

    double backlog_ = 0;  ///< bytes that were sent ahead of the bitrate
    std::int64_t now_ms_ = 0;
    std::size_t changed_ = 0;        ///< blocks changed since the last encoded frame
    bool keyframe_ = false;          ///< the planned frame is a keyframe
    std::size_t last_bytes_ = 0;     ///< size of the last frame that was not a keyframe
    int shown_quantizer_ = 0;        ///< quantizer of the coarsest part of the picture
    double sharpened_to_ = 0;        ///< bottom of the last sharpened band, as a fraction of the height
    bool sharpened_last_ = false;    ///< the last frame sharpened a band
    double band_cost_ = 1;           ///< size of the last band, as a multiple of the estimate
    std::size_t picture_bytes_ = 0;  ///< size of the last large change, scaled to the whole picture
    int picture_quantizer_ = 0;
};

}  // namespace quillomar::codec
