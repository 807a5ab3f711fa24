#pragma once

#include <deque>
#include <vector>

#include "protocol/video/video_chunks.h"
#include "protocol/video/video_repair.h"

namespace quillomar::protocol {

/// Stores the last frames that were sent, so that lost chunks can be sent again without changes.
class VideoRepairHistory {
 public:
    static constexpr std::size_t kCapacity = 8192;  ///< data chunks; the oldest are removed first

    /// Stores a copy of the frame. Call it in the order of the frames' ids.
    void insert(const ChunkedFrame& frame);

    /// Returns all stored data chunks that overlap the requested range. They point into the history and are
    /// valid until the next insert().
    std::vector<VideoChunkPacket> chunks_covering(const VideoRepairRequest& request) const;
    /// Returns the total size of this frame and all later ones.
    std::uint64_t bytes_since(std::uint64_t frame_id) const;

 private:
    struct SentFrame {
        VideoChunkHeader header;
        bool keyframe;
        Bytes encoded;
        std::uint64_t first_chunk;  ///< index among all chunks ever inserted
        std::uint64_t first_byte;   ///< total size of all earlier frames

        ChunkedFrame chunks() const { return {header, keyframe, encoded}; }
    };
    /// Returns the first stored frame with this id or a higher one.
    std::deque<SentFrame>::const_iterator find(std::uint64_t frame_id) const;
    std::uint64_t oldest_kept_chunk() const {
        return chunks_inserted_ > kCapacity ? chunks_inserted_ - kCapacity : 0;
    }

    std::deque<SentFrame> frames_;
    std::uint64_t chunks_inserted_ = 0;
    std::uint64_t bytes_inserted_ = 0;
};

}  // namespace quillomar::protocol
