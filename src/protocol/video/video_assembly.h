#pragma once

#include <cstdint>
#include <expected>
#include <map>
#include <memory>
#include <optional>
#include <vector>

#include "base/clock.h"
#include "base/result.h"
#include "protocol/video/video_chunks.h"
#include "protocol/video/video_repair.h"

namespace quillomar::protocol {

/// A whole encoded frame, as the decoder takes it.
struct AssembledVideoFrame {
    std::uint64_t frame_id = 0;
    std::uint64_t frame_stamp = 0;
    std::uint64_t dependency_frame_id = 0;
    std::uint32_t frame_duration_us = 0;
    bool keyframe = false;
    std::uint8_t monitor_id = 0;
    VideoCodec codec = VideoCodec::Vp9;
    std::uint32_t coded_frame_bytes = 0;
    std::unique_ptr<std::uint8_t[]> buffer;

    ByteView encoded() const { return {buffer.get(), coded_frame_bytes}; }
};

using RequestTime = std::optional<Instant>;  ///< when a gap was last asked for

/// Collects what to ask for at one moment.
struct MissingRanges {
    Instant now;
    std::vector<VideoRepairRequest> requests = {};
    std::size_t new_chunks = 0;  ///< those that were not asked for before

    bool full() const { return requests.size() == VideoRepairNack::kMaxRequests; }
    /// Whether a gap of this length is to be asked for now; notes that it is.
    bool take(RequestTime& requested_at, std::size_t length);
};

/// One encoded frame that is being put together. Each byte is written once, into the buffer that the decoder
/// gets.
class Assembly {
 public:
    explicit Assembly(const VideoChunkPacket& opened_by);

    bool keyframe() const { return keyframe_; }
    /// Returns when the last chunk was received.
    Instant last_chunk_at() const { return last_chunk_at_; }
    void record_chunk_time(Instant now) { last_chunk_at_ = now; }
    /// The memory that it holds, or may come to hold without another parity chunk.
    std::size_t bytes() const { return header_.coded_frame_bytes + parity_bytes_; }
    /// Data and parity chunks taken so far.
    std::size_t chunk_count() const { return chunks_.size() + parity_count_; }
    bool complete() const { return received_bytes_ == header_.coded_frame_bytes; }

    /// Whether the chunk says the same of the frame as the one that opened it.
    bool agrees_with(const VideoChunkPacket& chunk) const;
    /// Returns true if the chunk directly follows the last one that was received.
    bool continues_with(const VideoChunkPacket& chunk) const {
        return !chunks_.empty() && chunks_.back().end == chunk.header.offset && !chunk.header.is_parity();
    }
    /// Takes a chunk and rebuilds what parity can. A chunk that is held already changes nothing.
    Outcome<VideoPayloadError> add(const VideoChunkPacket& chunk);

    void list_missing(bool with_end, MissingRanges& ranges);

    /// The complete frame, which leaves the assembly empty.
    AssembledVideoFrame take();

 private:
    struct HeldChunk {
        std::uint32_t begin;
        std::uint32_t end;
        RequestTime gap_requested_at;
    };
    /// A parity chunk, and the data chunks that it covers: `size` of them from `offset` on, each as long as
    /// the parity.
    struct FecGroup {
        std::uint32_t offset;
        std::uint8_t size;
        ByteView parity;
    };
    struct WaitingParity {
        Bytes bytes;
        FecGroup group;
        std::size_t missing;  ///< chunks of the group; the last one can be rebuilt
    };

    std::vector<HeldChunk>::iterator first_from(std::uint32_t offset);
    void hold(std::uint32_t begin, std::uint32_t end);
    Outcome<VideoPayloadError> add_data(const VideoChunkPacket& chunk);
    Outcome<VideoPayloadError> add_parity(const VideoChunkPacket& chunk);
    Outcome<VideoPayloadError> recover_missing_fec_chunks(std::uint32_t arrived);
    std::expected<std::vector<std::uint32_t>, VideoPayloadError> missing_of(const FecGroup& group);
    void rebuild(const FecGroup& group, std::uint32_t missing);
    std::uint32_t end_of_member(const FecGroup& group, std::uint64_t begin) const;
    void request_range(std::uint32_t begin, std::uint32_t end, RequestTime& requested_at,
                       MissingRanges& ranges) const;

    VideoChunkHeader header_;
    bool keyframe_;
    Instant last_chunk_at_{};
    std::unique_ptr<std::uint8_t[]> buffer_;
    std::uint32_t received_bytes_ = 0;
    std::vector<HeldChunk> chunks_;  ///< by position
    RequestTime end_requested_at_;   ///< the gap behind the last held chunk
    std::vector<WaitingParity> parity_;
    std::multimap<std::uint32_t, std::size_t> awaited_;  ///< where missing chunks begin: who waits in parity_
    std::size_t parity_count_ = 0;
    std::size_t parity_bytes_ = 0;  ///< of those in parity_
};

}  // namespace quillomar::protocol
