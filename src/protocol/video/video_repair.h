#pragma once

#include <cstdint>
#include <expected>
#include <vector>

#include "base/bytes.h"
#include "protocol/video/video_error.h"

namespace quillomar::protocol {

/// A range of an encoded frame that hasn't arrived.
struct VideoRepairRequest {
    std::uint64_t frame_id = 0;
    std::uint8_t monitor_id = 0;
    std::uint32_t offset = 0;
    std::uint16_t length = 0;

    DEBUG_FIELDS(VideoRepairRequest, frame_id, monitor_id, offset, length)
};

/// Requests lost ranges from the sender: the payload of a VideoRepair frame.
struct VideoRepairNack {
    static constexpr std::size_t kMaxRequests = 32;

    std::vector<VideoRepairRequest> requests;

    static std::expected<VideoRepairNack, VideoPayloadError> decode(ByteView payload);
    std::expected<Bytes, VideoPayloadError> encode() const;

    DEBUG_FIELDS(VideoRepairNack, requests)
};

}  // namespace quillomar::protocol
