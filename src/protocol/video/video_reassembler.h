#pragma once

#include <map>

#include "protocol/video/video_assembly.h"

namespace quillomar::protocol {

/// Puts encoded frames together from chunks in any order, rebuilds lost ones from parity and knows what to
/// ask for again. Lives for one session.
///
/// `sent_us` is the timestamp of the frame that carried a chunk, by the sender's clock; `now` is our own
/// clock.
class Reassembler {
 public:
    Reassembler(std::size_t max_chunks_per_frame, std::uint64_t stale_after_us)
        : max_chunks_per_frame_(max_chunks_per_frame), stale_after_us_(stale_after_us) {}

    /// Takes a decoded chunk. Gives the whole frame when the chunk completes it, nothing when it was kept or
    /// ignored.
    std::expected<std::optional<AssembledVideoFrame>, VideoPayloadError> feed(const VideoChunkPacket& chunk,
                                                                              std::uint64_t sent_us,
                                                                              Instant now);

    /// Gives up frames that were begun too long ago, and tells how many.
    std::size_t purge_stale(std::uint64_t sent_us);

    /// What to ask the sender for now, 32 ranges at most: the beginning of each frame that was lost whole and
    /// the gaps of every frame in progress, each at most every 35 ms. What lies behind the last chunk of the
    /// newest frame is a gap once nothing has come for it for 30 ms.
    std::vector<VideoRepairRequest> missing_chunks(Instant now);
    /// All chunks that were ever asked for, each counted once.
    std::uint64_t missed_chunks() const { return missed_chunks_; }

    /// Ascending.
    std::vector<std::uint64_t> in_progress_frame_ids() const;
    std::size_t in_progress_chunk_count() const;

 private:
    using Assemblies = std::map<std::uint64_t, Assembly>;

    bool is_over(std::uint64_t frame_id) const;
    void begin_newest(const VideoChunkHeader& header);

    std::size_t max_chunks_per_frame_;
    std::uint64_t stale_after_us_;
    std::uint64_t newest_frame_id_ = 0;
    std::uint8_t monitor_id_ = 0;
    bool newest_is_complete_ = false;
    Instant newest_heard_at_{};
    std::uint64_t missed_chunks_ = 0;
    Assemblies assemblies_;
    std::map<std::uint64_t, Asked> overtaken_;  ///< nothing has come of them, but of a newer frame
};

}  // namespace quillomar::protocol
