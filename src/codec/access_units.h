#pragma once

#include <array>
#include <optional>
#include <span>
#include <vector>

#include "base/bytes.h"
#include "base/video_codec.h"

/// Splits H.264 and H.265 video frames into NAL units. Each unit follows a start code (Annex B). All returned
/// views point into the frame.
namespace quillomar::codec {

/// Returns the NAL units without their start codes.
std::vector<ByteView> iter_nal_units(ByteView frame);

struct H264AccessUnit {
    std::vector<ByteView> sps;
    std::vector<ByteView> pps;
    std::vector<ByteView> slices;
    bool idr = false;  ///< can be decoded without earlier frames

    static H264AccessUnit parse(ByteView frame);
};

struct H265AccessUnit {
    std::vector<ByteView> vps;
    std::vector<ByteView> sps;
    std::vector<ByteView> pps;
    std::vector<ByteView> slices;
    bool irap = false;  ///< can be decoded without earlier frames

    static H265AccessUnit parse(ByteView frame);
    /// Returns the first VPS, SPS and PPS, or std::nullopt if one of them is missing.
    std::optional<std::array<ByteView, 3>> parameter_sets() const;
};

/// The parts of a video frame that H.264 and H.265 have in common.
struct AccessUnit {
    /// The first parameter set of each kind. Empty if one is missing, because a decoder needs all of them.
    std::vector<ByteView> parameter_sets;
    std::vector<ByteView> slices;
    bool keyframe = false;

    /// `codec` must be H264 or H265.
    static AccessUnit parse(VideoCodec codec, ByteView frame);
};

/// Appends a start code and the unit to a video frame.
void append_nal_unit(Bytes& frame, ByteView unit);

/// Returns the slices, each preceded by its length instead of a start code (AVCC).
Bytes slices_to_avcc(std::span<const ByteView> slices);

}  // namespace quillomar::codec
