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

/// A complete encoded frame for the decoder.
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

using RequestTime = std::optional<Instant>;  ///< time of the last request for a gap

/// Collects the ranges to request at this time.
struct MissingRanges {
    Instant now;
    std::vector<VideoRepairRequest> requests = {};
    std::size_t new_chunks = 0;  ///< chunks that weren't requested before

    bool full() const { return requests.size() == VideoRepairNack::kMaxRequests; }
    /// Returns true if a gap of this length must be requested now, and records the request.
    bool take(RequestTime& requested_at, std::size_t length);
};

/// An encoded frame that is being assembled. Each byte is written only once, to the buffer that the decoder
/// receives.
class Assembly {
 public:
    explicit Assembly(const VideoChunkPacket& opened_by);

    bool keyframe() const { return keyframe_; }
    /// Returns when the last chunk was received.
    Instant last_chunk_at() const { return last_chunk_at_; }
    void record_chunk_time(Instant now) { last_chunk_at_ = now; }
    /// Returns the size of the frame's buffer and of the stored parity chunks.
    std::size_t bytes() const { return header_.coded_frame_bytes + parity_bytes_; }
    /// Returns the number of data chunks, including rebuilt ones, and of received parity chunks.
    std::size_t chunk_count() const { return chunks_.size() + parity_count_; }
    bool complete() const { return received_bytes_ == header_.coded_frame_bytes; }

    /// Returns true if the chunk describes the frame like the first chunk did.
    bool agrees_with(const VideoChunkPacket& chunk) const;
    /// Returns true if the chunk directly follows the last one that was received.
    bool continues_with(const VideoChunkPacket& chunk) const {
        return !chunks_.empty() && chunks_.back().end == chunk.header.offset && !chunk.header.is_parity();
    }
    /// Adds a chunk, and rebuilds missing chunks if the parity suffices. Ignores duplicates.
    Outcome<VideoPayloadError> add(const VideoChunkPacket& chunk);

    /// Adds the gaps that must be requested now. The gap after the last received chunk is only included if
    /// `with_end` is set, because its chunks may still be in flight.
    void list_missing(bool with_end, MissingRanges& ranges);

    /// Returns the complete frame and leaves the assembly empty.
    AssembledVideoFrame take();

 private:
    struct HeldChunk {
        std::uint32_t begin;
        std::uint32_t end;
        RequestTime gap_requested_at;
    };
    /// A parity chunk and the data chunks that it covers: `size` chunks, starting at `offset`. Each is as
    /// long as the parity chunk, except for the last chunk of the frame.
    struct FecGroup {
        std::uint32_t offset;
        std::uint8_t size;
        ByteView parity;
    };
    struct WaitingParity {
        Bytes bytes;
        FecGroup group;
        std::size_t missing;  ///< number of missing data chunks; a single one can be rebuilt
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
    std::vector<HeldChunk> chunks_;  ///< ordered by position
    RequestTime end_requested_at_;   ///< request for the gap after the last chunk
    std::vector<WaitingParity> parity_;
    std::multimap<std::uint32_t, std::size_t> awaited_;  ///< offset of a missing chunk, index in parity_
    std::size_t parity_count_ = 0;
    std::size_t parity_bytes_ = 0;  ///< total size of the chunks in parity_
};

}  // namespace quillomar::protocol
