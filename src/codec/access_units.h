#pragma once

#include <array>
#include <optional>
#include <span>
#include <vector>

#include "base/bytes.h"
#include "base/video_codec.h"

/// The parts of H.264 and H.265 frames as they are sent: NAL units, each after a start code. All views point
/// into the frame.
namespace quillomar::codec {

/// Without their start codes.
std::vector<ByteView> iter_nal_units(ByteView frame);

struct H264AccessUnit {
    std::vector<ByteView> sps;
    std::vector<ByteView> pps;
    std::vector<ByteView> slices;
    bool idr = false;  ///< starts afresh

    static H264AccessUnit parse(ByteView frame);
};

struct H265AccessUnit {
    std::vector<ByteView> vps;
    std::vector<ByteView> sps;
    std::vector<ByteView> pps;
    std::vector<ByteView> slices;
    bool irap = false;  ///< starts afresh

    static H265AccessUnit parse(ByteView frame);
    /// The first VPS, SPS and PPS, when there is one of each.
    std::optional<std::array<ByteView, 3>> parameter_sets() const;
};

/// What both have in common.
struct AccessUnit {
    /// The first of each kind when none is missing, else nothing: a decoder can only be set up with all.
    std::vector<ByteView> parameter_sets;
    std::vector<ByteView> slices;
    bool keyframe = false;

    /// `codec`: H264 or H265.
    static AccessUnit parse(VideoCodec codec, ByteView frame);
};

/// Puts a start code and the unit at the end of a frame.
void append_nal_unit(Bytes& frame, ByteView unit);

/// The slices with their lengths in place of start codes.
Bytes slices_to_avcc(std::span<const ByteView> slices);

}  // namespace quillomar::codec
