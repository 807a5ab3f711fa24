#pragma once

#include <cstdint>
#include <expected>
#include <memory>
#include <optional>
#include <vector>

#include "base/clock.h"
#include "base/result.h"
#include "protocol/video_chunks.h"
#include "protocol/video_repair.h"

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

constexpr Duration kAskAgainAfter = 35ms;
using Asked = std::optional<Instant>;  ///< when a gap was last asked for

/// One encoded frame that is being put together. Each byte is written once, into the buffer that the decoder
/// gets.
class Assembly {
 public:
    Assembly(const VideoChunkPacket& opened_by, std::uint64_t first_seen_us);

    bool keyframe() const { return keyframe_; }
    std::uint64_t first_seen_us() const { return first_seen_us_; }
    /// Data and parity chunks taken so far.
    std::size_t chunk_count() const { return chunks_.size() + parity_count_; }
    bool complete() const { return received_bytes_ == header_.coded_frame_bytes; }

    /// Whether the chunk says the same of the frame as the one that opened it.
    bool agrees_with(const VideoChunkPacket& chunk) const;
    /// Takes a chunk and rebuilds what parity can. A chunk that is held already changes nothing.
    Outcome<VideoPayloadError> add(const VideoChunkPacket& chunk);

    /// Adds the gaps that are to be asked for now to a list of at most VideoRepairNack::kMaxRequests.
    void list_missing(Instant now, bool with_end, std::vector<VideoRepairRequest>& requests);

    /// The complete frame, which leaves the assembly empty.
    AssembledVideoFrame take();

 private:
    struct HeldChunk {
        std::uint32_t begin;
        std::uint32_t end;
        Asked gap_before_asked;
    };
    struct FecParity {
        std::uint32_t offset;
        std::uint8_t group_size;
        Bytes bytes;
    };

    std::vector<HeldChunk>::iterator first_from(std::uint32_t offset);
    void hold(std::uint32_t begin, std::uint32_t end);
    Outcome<VideoPayloadError> add_data(const VideoChunkPacket& chunk);
    Outcome<VideoPayloadError> add_parity(const VideoChunkPacket& chunk);
    Outcome<VideoPayloadError> recover_missing_fec_chunks();
    std::expected<bool, VideoPayloadError> recover_from(std::uint32_t offset, std::uint8_t group_size,
                                                        ByteView parity);
    void ask_for(std::uint32_t begin, std::uint32_t end, Asked& asked, Instant now,
                 std::vector<VideoRepairRequest>& requests) const;

    VideoChunkHeader header_;
    bool keyframe_;
    std::uint64_t first_seen_us_;
    std::unique_ptr<std::uint8_t[]> buffer_;
    std::uint32_t received_bytes_ = 0;
    std::vector<HeldChunk> chunks_;  ///< by position
    Asked end_asked_;                ///< the gap behind the last held chunk
    std::vector<FecParity> parity_;  ///< only what may still rebuild a chunk
    std::size_t parity_count_ = 0;
};

}  // namespace quillomar::protocol
