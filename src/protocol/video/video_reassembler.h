#pragma once

#include <map>

#include "protocol/video/video_assembly.h"

namespace quillomar::protocol {

/// Puts encoded frames together from chunks in any order, rebuilds lost ones from parity and knows what to
/// ask for again. Lives for one session.
class Reassembler {
 public:
    Reassembler(std::size_t max_chunks_per_frame, Duration stale_after)
        : max_chunks_per_frame_(max_chunks_per_frame), stale_after_(stale_after) {}

    /// Takes a decoded chunk. Gives the whole frame when the chunk completes it, nothing when it was kept or
    /// ignored.
    std::expected<std::optional<AssembledVideoFrame>, VideoPayloadError> feed(const VideoChunkPacket& chunk,
                                                                              Instant now);

    /// Drops frames of which no chunk was received for too long, and returns how many. On a slow network, a
    /// large frame can take longer than that as a whole.
    std::size_t purge_stale(Instant now);

    /// What to ask the sender for now, 32 ranges at most: the beginning of each frame that was lost whole and
    /// the gaps of every frame in progress, each at most every 35 ms. What lies behind the last chunk of the
    /// newest frame is a gap once nothing has come for it for 30 ms, or longer on a slow network.
    std::vector<VideoRepairRequest> missing_chunks(Instant now);
    /// All chunks that were ever asked for, each counted once.
    std::uint64_t missed_chunks() const { return missed_chunks_; }

    /// Ascending.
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
    Duration chunk_interval_{};  ///< the usual time between two chunks of a frame, or more
    std::uint64_t missed_chunks_ = 0;
    Assemblies assemblies_;
    std::map<std::uint64_t, RequestTime> overtaken_;  ///< nothing has come of them, but of a newer frame
};

}  // namespace quillomar::protocol
