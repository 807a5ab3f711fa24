#include "protocol/video/video_repair_history.h"

#include <algorithm>

namespace quillomar::protocol {

void VideoRepairHistory::insert(const ChunkedFrame& frame) {
    ByteView encoded = frame.encoded();
    frames_.push_back(
        {frame.header(), frame.keyframe(), to_bytes(encoded), chunks_inserted_, bytes_inserted_});
    chunks_inserted_ += frame.data_chunk_count();
    bytes_inserted_ += encoded.size();
    while (frames_.front().first_chunk + frames_.front().chunks().data_chunk_count() <= oldest_kept_chunk()) {
        frames_.pop_front();
    }
}

std::deque<VideoRepairHistory::SentFrame>::const_iterator VideoRepairHistory::find(
    std::uint64_t frame_id) const {
    return std::lower_bound(
        frames_.begin(), frames_.end(), frame_id,
        [](const SentFrame& frame, std::uint64_t id) { return frame.header.frame_id < id; });
}

std::uint64_t VideoRepairHistory::bytes_since(std::uint64_t frame_id) const {
    const auto sent = find(frame_id);
    return sent == frames_.end() ? 0 : bytes_inserted_ - sent->first_byte;
}

std::vector<VideoChunkPacket> VideoRepairHistory::chunks_covering(const VideoRepairRequest& request) const {
    const auto sent = find(request.frame_id);
    if (sent == frames_.end() || sent->header.frame_id != request.frame_id) return {};

    ChunkedFrame frame = sent->chunks();
    std::size_t index = request.offset / VideoChunkPacket::kMaxDataLen;
    if (sent->first_chunk < oldest_kept_chunk())
        index = std::max(index, oldest_kept_chunk() - sent->first_chunk);
    std::uint64_t end = std::uint64_t{request.offset} + request.length;
    std::vector<VideoChunkPacket> chunks;
    for (; index < frame.data_chunk_count() && index * VideoChunkPacket::kMaxDataLen < end; ++index) {
        chunks.push_back(frame.data_chunk(index));
    }
    return chunks;
}

}  // namespace quillomar::protocol
