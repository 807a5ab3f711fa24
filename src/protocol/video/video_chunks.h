#pragma once

#include <cstdint>
#include <expected>
#include <span>

#include "base/bytes.h"
#include "base/video_codec.h"
#include "protocol/frame.h"
#include "protocol/video/video_error.h"

namespace quillomar::protocol {

/// What stands before the bytes of each video chunk.
struct VideoChunkHeader {
    static constexpr std::size_t kLen = 55;

    VideoCodec codec = VideoCodec::Vp9;
    std::uint8_t monitor_id = 0;
    std::uint64_t frame_id = 0;
    std::uint64_t frame_stamp = 0;  ///< when the frame was captured, by the sender's clock
    std::uint32_t encode_delta_min = 10;
    std::uint32_t encode_delta_max = 900;
    std::uint32_t frame_duration_us = 16667;
    std::uint32_t coded_frame_bytes = 0;  ///< length of the whole encoded frame
    std::uint32_t offset = 0;             ///< where in the encoded frame the chunk begins
    std::uint16_t chunk_bytes = 0;
    std::uint64_t dependency_frame_id = 0;  ///< the keyframe that the frame builds on; 0 on a keyframe
    std::uint8_t fec_flags = 0;

    bool is_parity() const { return (fec_flags & 0x80) != 0; }
    /// How many data chunks a parity chunk covers.
    std::uint8_t parity_group() const { return fec_flags & 0x0F; }

    static std::expected<VideoChunkHeader, VideoPayloadError> parse(ByteView bytes);
    void write(std::span<std::uint8_t, kLen> out) const;

    DEBUG_FIELDS(VideoChunkHeader, codec, monitor_id, frame_id, frame_stamp, encode_delta_min,
                 encode_delta_max, frame_duration_us, coded_frame_bytes, offset, chunk_bytes,
                 dependency_frame_id, fec_flags)
};

/// One chunk of an encoded frame: the payload of a VideoChunk frame. It owns no bytes, it points to those of
/// the payload that it was decoded from, or of the encoded frame that it is cut from.
struct VideoChunkPacket {
    /// What fits a frame beside its header, the chunk header and the tag of the encrypted channel.
    static constexpr std::size_t kMaxDataLen = 1271;

    VideoChunkHeader header;
    std::uint16_t frame_flags = 0;  ///< what the frame around the chunk says of it
    ByteView data;
    ByteView parity_with;  ///< on a parity chunk to be sent: the bytes to combine with `data`

    bool keyframe() const { return (frame_flags & Frame::kFlagKeyframe) != 0; }
    bool end_of_frame() const { return (frame_flags & Frame::kFlagEndOfFrame) != 0; }

    static std::expected<VideoChunkPacket, VideoPayloadError> decode(ByteView payload,
                                                                     std::uint16_t frame_flags);

    std::size_t encoded_len() const { return VideoChunkHeader::kLen + data.size(); }
    /// Writes the payload into a buffer of `encoded_len()` bytes.
    void encode_into(std::span<std::uint8_t> out) const;
};

/// Combines `other` into the bytes, which must not be fewer: the arithmetic of parity chunks.
void xor_into(std::span<std::uint8_t> bytes, ByteView other);

/// An encoded frame seen as the chunks that carry it; it points to the encoded bytes.
///
/// In a keyframe a parity chunk follows every second data chunk, so that a lost one of the two can be
/// rebuilt.
class ChunkedFrame {
 public:
    ChunkedFrame(const VideoChunkHeader& header, bool keyframe, ByteView encoded)
        : header_(header), keyframe_(keyframe), encoded_(encoded) {}

    std::uint64_t frame_id() const { return header_.frame_id; }
    bool keyframe() const { return keyframe_; }
    const VideoChunkHeader& header() const { return header_; }
    ByteView encoded() const { return encoded_; }

    /// All chunks, in the order to send them.
    std::size_t size() const;
    VideoChunkPacket operator[](std::size_t index) const;

    /// Only the data chunks.
    std::size_t data_chunk_count() const;
    VideoChunkPacket data_chunk(std::size_t index) const;

 private:
    VideoChunkPacket parity_chunk(std::size_t first_data_chunk) const;

    VideoChunkHeader header_;  ///< as on the frame's every chunk; the chunk's own fields are still empty
    bool keyframe_;
    ByteView encoded_;
};

/// Numbers the encoded frames of one video pipeline and lays them out in chunks.
class Packer {
 public:
    /// A pipeline that takes over from another one goes on with its numbers.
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
