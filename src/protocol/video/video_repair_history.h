#pragma once

#include <deque>
#include <vector>

#include "protocol/video/video_chunks.h"
#include "protocol/video/video_repair.h"

namespace quillomar::protocol {

/// The frames sent last, kept so that lost chunks can be sent again byte for byte.
class VideoRepairHistory {
 public:
    static constexpr std::size_t kCapacity = 8192;  ///< in data chunks; the oldest give way

    /// Keeps a copy of the frame. Frames come in the order of their numbers.
    void insert(const ChunkedFrame& frame);

    /// Every data chunk that the requested range touches, as far as it is still kept. The chunks point into
    /// the history and hold until the next insert.
    std::vector<VideoChunkPacket> chunks_covering(const VideoRepairRequest& request) const;

 private:
    struct SentFrame {
        VideoChunkHeader header;
        bool keyframe;
        Bytes encoded;
        std::uint64_t first_chunk;  ///< its number among all chunks ever inserted

        ChunkedFrame chunks() const { return {header, keyframe, encoded}; }
    };
    std::uint64_t oldest_kept_chunk() const {
        return chunks_inserted_ > kCapacity ? chunks_inserted_ - kCapacity : 0;
    }

    std::deque<SentFrame> frames_;
    std::uint64_t chunks_inserted_ = 0;
};

}  // namespace quillomar::protocol
