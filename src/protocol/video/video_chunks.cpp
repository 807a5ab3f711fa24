#include "protocol/video/video_chunks.h"

#include <algorithm>
#include <cstring>
#include <limits>

#include "base/crc32c.h"
#include "base/result.h"

namespace quillomar::protocol {
namespace {

using namespace video_error;

constexpr std::uint8_t kSchemaVersion = 1;
constexpr std::size_t kCheckedLen = VideoChunkHeader::kLen - 4;  // the checksum covers all preceding bytes
constexpr std::uint8_t kParityOfTwo = 0x82;

}  // namespace

std::expected<VideoChunkHeader, VideoPayloadError> VideoChunkHeader::parse(ByteView bytes) {
    if (bytes.size() < kLen) return fail(BufferTooSmall{});
    std::uint32_t computed = base::crc32c(bytes.first(kCheckedLen));
    std::uint32_t declared = base::ByteReader(bytes.subspan(kCheckedLen)).u32();
    if (computed != declared) return fail(BadCrc{computed, declared});

    base::ByteReader reader(bytes);
    if (std::uint8_t version = reader.u8(); version != kSchemaVersion)
        return fail(InvalidSchemaVersion{version});
    VideoChunkHeader header;
    const std::uint8_t codec_number = reader.u8();
    const auto codec = base::enumerator<VideoCodec>(codec_number);
    if (!codec) return fail(UnknownCodec{codec_number});
    header.codec = *codec;
    header.monitor_id = reader.u8();
    header.frame_id = reader.u64();
    header.frame_stamp = reader.u64();
    header.encode_delta_min = reader.u32();
    header.encode_delta_max = reader.u32();
    header.frame_duration_us = reader.u32();
    header.coded_frame_bytes = reader.u32();
    header.offset = reader.u32();
    header.chunk_bytes = reader.u16();
    header.dependency_frame_id = reader.u64();
    std::uint8_t quality_layer = reader.u8();
    header.fec_flags = reader.u8();

    if (header.encode_delta_max < header.encode_delta_min) return fail(EncodeDeltaInverted{});
    if (header.coded_frame_bytes == 0) return fail(EncodedFrameZeroBytes{});
    if (quality_layer != 0) return fail(QualityLayerNotZero{quality_layer});
    bool parity_of_one_or_two =
        header.is_parity() && (header.parity_group() == 1 || header.parity_group() == 2);
    if (header.fec_flags != 0 && !parity_of_one_or_two) return fail(ReservedNotZero{header.fec_flags});
    if (std::uint64_t{header.offset} + header.chunk_bytes > header.coded_frame_bytes) {
        return fail(OffsetExceedsFrame{header.offset, header.chunk_bytes, header.coded_frame_bytes});
    }
    return header;
}

void VideoChunkHeader::write(std::span<std::uint8_t, kLen> out) const {
    std::uint8_t* at = out.data();
    auto put = [&at](auto value) {
        base::put_big_endian(at, value);
        at += sizeof(value);
    };
    put(kSchemaVersion);
    put(static_cast<std::uint8_t>(codec));
    put(monitor_id);
    put(frame_id);
    put(frame_stamp);
    put(encode_delta_min);
    put(encode_delta_max);
    put(frame_duration_us);
    put(coded_frame_bytes);
    put(offset);
    put(chunk_bytes);
    put(dependency_frame_id);
    put(std::uint8_t{0});  // quality layer
    put(fec_flags);
    put(base::crc32c(out.first(kCheckedLen)));
}

std::expected<VideoChunkPacket, VideoPayloadError> VideoChunkPacket::decode(ByteView payload,
                                                                            std::uint16_t frame_flags) {
    TRY(VideoChunkHeader header, VideoChunkHeader::parse(payload));
    ByteView data = payload.subspan(VideoChunkHeader::kLen);
    if (data.size() != header.chunk_bytes) return fail(ChunkBytesMismatch{header.chunk_bytes, data.size()});
    if (data.empty()) return fail(ChunkBytesZero{});
    VideoChunkPacket packet{header, frame_flags, data, {}};
    if (header.is_parity() && !packet.keyframe()) return fail(FecParityRequiresKeyframe{});
    if (packet.keyframe() && header.dependency_frame_id != 0) return fail(KeyframeMustHaveZeroDependency{});
    return packet;
}

void VideoChunkPacket::encode_into(std::span<std::uint8_t> out) const {
    header.write(out.first<VideoChunkHeader::kLen>());
    std::span<std::uint8_t> bytes = out.subspan(VideoChunkHeader::kLen);
    std::memcpy(bytes.data(), data.data(), data.size());
    xor_into(bytes, parity_with);
}

void xor_into(std::span<std::uint8_t> bytes, ByteView other) {
    std::size_t at = 0;
    for (; at + 8 <= other.size(); at += 8) {
        std::uint64_t word, other_word;
        std::memcpy(&word, &bytes[at], 8);
        std::memcpy(&other_word, &other[at], 8);
        word ^= other_word;
        std::memcpy(&bytes[at], &word, 8);
    }
    for (; at < other.size(); ++at) bytes[at] ^= other[at];
}

std::size_t ChunkedFrame::data_chunk_count() const {
    return (encoded_.size() + VideoChunkPacket::kMaxDataLen - 1) / VideoChunkPacket::kMaxDataLen;
}

std::size_t ChunkedFrame::size() const {
    std::size_t data_chunks = data_chunk_count();
    return keyframe_ ? data_chunks + data_chunks / 2 : data_chunks;
}

VideoChunkPacket ChunkedFrame::operator[](std::size_t index) const {
    if (!keyframe_) return data_chunk(index);
    std::size_t first_of_pair = index / 3 * 2;
    std::size_t place = index % 3;  // data, data, parity
    return place == 2 ? parity_chunk(first_of_pair) : data_chunk(first_of_pair + place);
}

VideoChunkPacket ChunkedFrame::data_chunk(std::size_t index) const {
    std::size_t offset = index * VideoChunkPacket::kMaxDataLen;
    std::size_t length = std::min(VideoChunkPacket::kMaxDataLen, encoded_.size() - offset);
    VideoChunkPacket chunk{header_, 0, encoded_.subspan(offset, length), {}};
    chunk.header.offset = static_cast<std::uint32_t>(offset);
    chunk.header.chunk_bytes = static_cast<std::uint16_t>(length);
    if (keyframe_) chunk.frame_flags |= Frame::kFlagKeyframe | Frame::kFlagVideoThird;
    if (offset + length == encoded_.size()) chunk.frame_flags |= Frame::kFlagEndOfFrame;
    return chunk;
}

VideoChunkPacket ChunkedFrame::parity_chunk(std::size_t first_data_chunk) const {
    VideoChunkPacket chunk = data_chunk(first_data_chunk);
    chunk.header.fec_flags = kParityOfTwo;
    chunk.parity_with = data_chunk(first_data_chunk + 1).data;
    return chunk;
}

Packer::Packer(VideoCodec codec, std::uint64_t next_frame_id)
    : codec_(codec), next_frame_id_(std::max<std::uint64_t>(next_frame_id, 1)) {}

std::expected<ChunkedFrame, VideoPayloadError> Packer::packetize_frame(ByteView encoded, bool keyframe,
                                                                       std::uint64_t captured_us) {
    if (encoded.empty()) return fail(EncodedFrameZeroBytes{});
    if (encoded.size() > std::numeric_limits<std::uint32_t>::max())
        return fail(EncodedFrameTooLarge{encoded.size()});

    VideoChunkHeader header;
    header.codec = codec_;
    header.frame_id = next_frame_id_++;
    header.frame_stamp = captured_us;
    header.coded_frame_bytes = static_cast<std::uint32_t>(encoded.size());
    if (keyframe) {
        last_keyframe_id_ = header.frame_id;
    } else if (last_keyframe_id_ == 0) {
        return fail(NonKeyframeBeforeFirstKeyframe{});
    } else {
        header.dependency_frame_id = last_keyframe_id_;
    }
    return ChunkedFrame(header, keyframe, encoded);
}

}  // namespace quillomar::protocol
