#include "protocol/video/video_reassembler.h"

namespace quillomar::protocol {
namespace {

using namespace video_error;

constexpr std::uint64_t kMaxFramesBeforeNewest = 60;
constexpr std::size_t kMaxInProgress = 128;          // reached only if all frames are incomplete keyframes
constexpr std::size_t kMaxBytes = 64 * 1024 * 1024;  // total size of all incomplete frames
/// The end of the newest frame is treated as lost if no chunk has arrived for this time. On a slow network,
/// the limit is twice the usual time between two chunks.
constexpr Duration kNewestQuietAfter = 30ms;
constexpr Duration kMaxChunkInterval = 60ms;  // longer pauses aren't caused by a low bandwidth

Outcome<VideoPayloadError> check_end_of_frame(const VideoChunkPacket& chunk) {
    if (chunk.header.is_parity()) {
        if (chunk.end_of_frame()) return fail(FecParityMarkedEndOfFrame{});
        return {};
    }
    bool ends = chunk.header.offset + chunk.header.chunk_bytes == chunk.header.coded_frame_bytes;
    if (chunk.end_of_frame() && !ends) return fail(EndOfFrameFlagOnNonFinalChunk{});
    if (!chunk.end_of_frame() && ends) return fail(FinalChunkMissingEndOfFrame{});
    return {};
}

}  // namespace

/// Returns true if the frame was completed or given up, so that its late chunks are ignored.
bool Reassembler::is_over(std::uint64_t frame_id) const {
    if (frame_id == newest_frame_id_) return newest_is_complete_;
    return frame_id < newest_frame_id_ && !missing_frames_.contains(frame_id);
}

void Reassembler::start_newest_frame(const VideoChunkHeader& header) {
    const std::uint64_t frame_id = header.frame_id;
    const std::uint64_t oldest_kept =
        frame_id < kMaxFramesBeforeNewest ? 0 : frame_id - kMaxFramesBeforeNewest;
    // If no frame was received before, this one may depend on earlier frames that were lost completely.
    const std::uint64_t first = newest_frame_id_ > 0             ? newest_frame_id_ + 1
                                : header.dependency_frame_id > 0 ? header.dependency_frame_id
                                                                 : frame_id;
    for (std::uint64_t id = std::max(first, oldest_kept); id < frame_id; ++id)
        missing_frames_.try_emplace(id);
    newest_frame_id_ = frame_id;
    newest_is_complete_ = false;
    missing_frames_.erase(missing_frames_.begin(), missing_frames_.lower_bound(oldest_kept));
    std::erase_if(assemblies_,
                  [&](const auto& entry) { return entry.first < oldest_kept && !entry.second.keyframe(); });
}

std::expected<std::optional<AssembledVideoFrame>, VideoPayloadError> Reassembler::feed(
    const VideoChunkPacket& chunk, Instant now) {
    TRY_DO(check_end_of_frame(chunk));
    std::uint64_t frame_id = chunk.header.frame_id;
    auto at = assemblies_.find(frame_id);
    if (at == assemblies_.end() && is_over(frame_id)) return std::nullopt;
    if (frame_id > newest_frame_id_) start_newest_frame(chunk.header);
    if (frame_id == newest_frame_id_) {
        const Duration interval = now - newest_chunk_at_;
        if (at != assemblies_.end() && at->second.continues_with(chunk) && interval < kMaxChunkInterval) {
            chunk_interval_ = std::max(interval, chunk_interval_ * 7 / 8);
        }
        newest_chunk_at_ = now;
    }

    if (at == assemblies_.end()) {
        bool fits = chunk.header.coded_frame_bytes <= max_chunks_per_frame_ * VideoChunkPacket::kMaxDataLen;
        if (!fits) return fail(AssemblyBufferFull{});
        if (assemblies_.size() == kMaxInProgress) assemblies_.erase(assemblies_.begin());
        at = assemblies_.try_emplace(frame_id, chunk).first;
        missing_frames_.erase(frame_id);
        monitor_id_ = chunk.header.monitor_id;
    }
    Assembly& assembly = at->second;
    assembly.record_chunk_time(now);
    auto drop = [&](VideoPayloadError error) {
        assemblies_.erase(at);
        return fail(error);
    };
    if (!assembly.agrees_with(chunk)) return drop(InvariantMismatch{});
    if (assembly.chunk_count() >= max_chunks_per_frame_) return drop(AssemblyBufferFull{});
    if (auto added = assembly.add(chunk); !added) {
        if (std::holds_alternative<OverlappingChunk>(added.error())) return drop(added.error());
        return fail(added.error());
    }
    if (!assembly.complete()) {
        if (assembly.chunk_count() == 1 || chunk.header.is_parity()) limit_memory(frame_id);
        return std::nullopt;
    }

    AssembledVideoFrame frame = assembly.take();
    assemblies_.erase(at);
    if (frame_id == newest_frame_id_) newest_is_complete_ = true;
    // A keyframe doesn't depend on earlier frames, so they are no longer needed.
    if (frame.keyframe) {
        missing_frames_.erase(missing_frames_.begin(), missing_frames_.lower_bound(frame_id));
        assemblies_.erase(assemblies_.begin(), assemblies_.lower_bound(frame_id));
    }
    return frame;
}

/// Drops the oldest frames if all incomplete frames together use too much memory.
void Reassembler::limit_memory(std::uint64_t current_frame_id) {
    std::size_t held = 0;
    for (const auto& [frame_id, assembly] : assemblies_) held += assembly.bytes();
    for (auto oldest = assemblies_.begin(); held > kMaxBytes && oldest != assemblies_.end();) {
        if (oldest->first == current_frame_id) {
            ++oldest;
            continue;
        }
        held -= oldest->second.bytes();
        oldest = assemblies_.erase(oldest);
    }
}

std::size_t Reassembler::purge_stale(Instant now) {
    return std::erase_if(
        assemblies_, [&](const auto& entry) { return now - entry.second.last_chunk_at() > stale_after_; });
}

std::vector<VideoRepairRequest> Reassembler::missing_chunks(Instant now) {
    MissingRanges ranges{now};
    const Duration quiet_after = std::max(kNewestQuietAfter, 2 * chunk_interval_);
    for (auto& [frame_id, requested_at] : missing_frames_) {
        if (!ranges.take(requested_at, VideoChunkPacket::kMaxDataLen)) continue;
        ranges.requests.push_back({frame_id, monitor_id_, 0, VideoChunkPacket::kMaxDataLen});
    }
    for (auto& [frame_id, assembly] : assemblies_) {
        bool end_is_due = frame_id < newest_frame_id_ || now - newest_chunk_at_ >= quiet_after;
        assembly.list_missing(end_is_due, ranges);
    }
    missed_chunks_ += ranges.new_chunks;
    return std::move(ranges.requests);
}

std::vector<std::uint64_t> Reassembler::in_progress_frame_ids() const {
    std::vector<std::uint64_t> ids;
    for (const auto& [frame_id, assembly] : assemblies_) ids.push_back(frame_id);
    return ids;
}

std::size_t Reassembler::in_progress_chunk_count() const {
    std::size_t count = 0;
    for (const auto& [frame_id, assembly] : assemblies_) count += assembly.chunk_count();
    return count;
}

}  // namespace quillomar::protocol
