#pragma once

#include <cstdint>
#include <expected>
#include <span>

#include "base/bytes.h"
#include "base/video_codec.h"
#include "protocol/frame.h"
#include "protocol/video/video_error.h"

namespace quillomar::protocol {

/// The header of a video chunk.
struct VideoChunkHeader {
    static constexpr std::size_t kLen = 55;

    VideoCodec codec = VideoCodec::Vp9;
    std::uint8_t monitor_id = 0;
    std::uint64_t frame_id = 0;
    std::uint64_t frame_stamp = 0;         ///< capture time of the frame, by the sender's clock
    std::uint32_t encode_delta_min = 10;   ///< always 10
    std::uint32_t encode_delta_max = 900;  ///< always 900; must not be less than the minimum
    std::uint32_t frame_duration_us = 16667;
    std::uint32_t coded_frame_bytes = 0;  ///< size of the whole encoded frame
    std::uint32_t offset = 0;             ///< position of the chunk in the encoded frame
    std::uint16_t chunk_bytes = 0;
    std::uint64_t dependency_frame_id = 0;  ///< keyframe that this frame depends on; 0 for keyframes
    std::uint8_t fec_flags = 0;

    bool is_parity() const { return (fec_flags & 0x80) != 0; }
    /// Returns the number of data chunks that a parity chunk covers.
    std::uint8_t parity_group() const { return fec_flags & 0x0F; }

    static std::expected<VideoChunkHeader, VideoPayloadError> parse(ByteView bytes);
    void write(std::span<std::uint8_t, kLen> out) const;

    DEBUG_FIELDS(VideoChunkHeader, codec, monitor_id, frame_id, frame_stamp, encode_delta_min,
                 encode_delta_max, frame_duration_us, coded_frame_bytes, offset, chunk_bytes,
                 dependency_frame_id, fec_flags)
};

/// A chunk of an encoded frame: the payload of a VideoChunk frame. Doesn't own its data: it points into the
/// decoded payload, or into the encoded frame that is being split.
struct VideoChunkPacket {
    /// Fills a frame, together with its header, the chunk's header and the tag of the encrypted channel.
    static constexpr std::size_t kMaxDataLen = 1271;

    VideoChunkHeader header;
    std::uint16_t frame_flags = 0;  ///< flags of the protocol frame that contains the chunk
    ByteView data;
    ByteView parity_with;  ///< set on outgoing parity chunks: the bytes to combine with `data`

    bool keyframe() const { return (frame_flags & Frame::kFlagKeyframe) != 0; }
    bool end_of_frame() const { return (frame_flags & Frame::kFlagEndOfFrame) != 0; }

    static std::expected<VideoChunkPacket, VideoPayloadError> decode(ByteView payload,
                                                                     std::uint16_t frame_flags);

    std::size_t encoded_len() const { return VideoChunkHeader::kLen + data.size(); }
    /// Writes the payload into a buffer of encoded_len() bytes.
    void encode_into(std::span<std::uint8_t> out) const;
};

/// Combines `other` into `bytes` with XOR, to calculate parity chunks. `other` must not be longer.
void xor_into(std::span<std::uint8_t> bytes, ByteView other);

/// A view of an encoded frame as a sequence of chunks. Points to the encoded bytes.
///
/// In keyframes, a parity chunk follows every second data chunk, so that one lost chunk of the two can be
/// rebuilt.
class ChunkedFrame {
 public:
    ChunkedFrame(const VideoChunkHeader& header, bool keyframe, ByteView encoded)
        : header_(header), keyframe_(keyframe), encoded_(encoded) {}

    std::uint64_t frame_id() const { return header_.frame_id; }
    bool keyframe() const { return keyframe_; }
    const VideoChunkHeader& header() const { return header_; }
    ByteView encoded() const { return encoded_; }

    /// Returns the number of all chunks. Send them in the order of their indexes.
    std::size_t size() const;
    VideoChunkPacket operator[](std::size_t index) const;

    /// Returns the number of data chunks, without parity.
    std::size_t data_chunk_count() const;
    VideoChunkPacket data_chunk(std::size_t index) const;

 private:
    VideoChunkPacket parity_chunk(std::size_t first_data_chunk) const;

    VideoChunkHeader header_;  ///< common fields of all chunks; the fields of a single chunk are empty
    bool keyframe_;
    ByteView encoded_;
};

/// Assigns ids to the encoded frames of one video pipeline and splits them into chunks.
class Packer {
 public:
    /// If this pipeline replaces another one, pass that one's next_frame_id().
    explicit Packer(VideoCodec codec, std::uint64_t next_frame_id = 1);

    std::expected<ChunkedFrame, VideoPayloadError> packetize_frame(ByteView encoded, bool keyframe,
                                                                   std::uint64_t captured_us);
    std::uint64_t next_frame_id() const { return next_frame_id_; }

 private:
    VideoCodec codec_;
    std::uint64_t next_frame_id_;
    std::uint64_t last_keyframe_id_ = 0;
};

}  // namespace quillomar::protocol
