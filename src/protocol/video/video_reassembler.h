#pragma once

#include <map>

#include "protocol/video/video_assembly.h"

namespace quillomar::protocol {

/// Reassembles encoded frames from chunks that arrive in any order, and rebuilds lost chunks from parity.
/// Lists the chunks that must be requested again. Use one object per session.
class Reassembler {
 public:
    Reassembler(std::size_t max_chunks_per_frame, Duration stale_after)
        : max_chunks_per_frame_(max_chunks_per_frame), stale_after_(stale_after) {}

    /// Adds a decoded chunk. Returns the frame if the chunk completes it, otherwise std::nullopt. Ignores
    /// chunks that are no longer needed.
    std::expected<std::optional<AssembledVideoFrame>, VideoPayloadError> feed(const VideoChunkPacket& chunk,
                                                                              Instant now);

    /// Drops frames for which no chunk has arrived for too long, and returns their number. On a slow network,
    /// a large frame may take longer than that as a whole.
    std::size_t purge_stale(Instant now);

    /// Returns up to 32 ranges to request from the sender now: the beginning of each frame that was lost
    /// completely, and the gaps in incomplete frames. Returns the same range at most every 35 ms. The end of
    /// the newest frame is treated as a gap if no chunk has arrived for 30 ms, or longer on a slow network.
    std::vector<VideoRepairRequest> missing_chunks(Instant now);
    /// Returns the number of requested chunks. Each chunk is counted once, even if it was requested
    /// repeatedly.
    std::uint64_t missed_chunks() const { return missed_chunks_; }

    /// Returns the ids in ascending order.
    std::vector<std::uint64_t> in_progress_frame_ids() const;
    std::size_t in_progress_chunk_count() const;

 private:
    using Assemblies = std::map<std::uint64_t, Assembly>;

    void limit_memory(std::uint64_t current_frame_id);
    bool is_over(std::uint64_t frame_id) const;
    void start_newest_frame(const VideoChunkHeader& header);

    std::size_t max_chunks_per_frame_;
    Duration stale_after_;
    std::uint64_t newest_frame_id_ = 0;
    std::uint8_t monitor_id_ = 0;
    bool newest_is_complete_ = false;
    Instant newest_chunk_at_{};
    Duration chunk_interval_{};  ///< decaying maximum of the time between two chunks of a frame
    std::uint64_t missed_chunks_ = 0;
    Assemblies assemblies_;
    /// Frames without any chunk that are older than the newest frame
    std::map<std::uint64_t, RequestTime> missing_frames_;
};

}  // namespace quillomar::protocol
