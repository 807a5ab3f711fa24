#include "protocol/handshake/handshake_chunks.h"

#include <algorithm>
#include <limits>

#include "base/crc32c.h"
#include "base/result.h"
#include "protocol/frame.h"

namespace quillomar::protocol {

using namespace hs_chunk_error;

namespace {

constexpr std::size_t kChecksummedLen = 24;
constexpr std::size_t kMaxChunks = std::numeric_limits<std::uint16_t>::max();

static_assert(Frame::kHeaderLen + HsChunkPacket::kHeaderLen + HsChunkPacket::kMaxDataLen == Frame::kMaxLen);

}  // namespace

std::expected<HsChunkPacket, HsChunkError> HsChunkPacket::decode(ByteView payload) {
    if (payload.size() < kHeaderLen) return fail(ChunkTooShort{});
    base::ByteReader reader(payload);
    const std::uint8_t lead = reader.u8();
    HsChunkPacket chunk;
    chunk.flags = reader.u8();
    chunk.message_id = reader.u32();
    chunk.inner_payload_type = reader.u16();
    chunk.chunk_index = reader.u16();
    chunk.chunk_count = reader.u16();
    const std::uint16_t length = reader.u16();
    chunk.chunk_offset = reader.u32();
    chunk.total_len = reader.u32();
    reader.u16();  // reserved
    const std::uint32_t checksum = reader.u32();

    if (checksum != base::crc32c(payload.first(kChecksummedLen))) return fail(ChunkBadChecksum{});
    if (lead != 0) return fail(ChunkBadLeadByte{lead});
    if (chunk.chunk_count == 0) return fail(ChunkCountZero{});
    if (chunk.chunk_index >= chunk.chunk_count) {
        return fail(ChunkIndexOutOfRange{chunk.chunk_index, chunk.chunk_count});
    }
    if (length == 0) return fail(ChunkEmpty{});
    if (std::uint64_t{chunk.chunk_offset} + length > chunk.total_len) {
        return fail(ChunkRangeInvalid{chunk.chunk_offset, length, chunk.total_len});
    }
    const ByteView data = reader.rest();
    if (data.size() != length) return fail(ChunkLengthMismatch{length, data.size()});
    chunk.data.assign(data.begin(), data.end());
    return chunk;
}

Bytes HsChunkPacket::encode() const {
    Bytes out;
    out.reserve(kHeaderLen + data.size());
    base::ByteWriter writer(out);
    writer.u8(0).u8(flags).u32(message_id).u16(inner_payload_type).u16(chunk_index).u16(chunk_count);
    writer.u16(static_cast<std::uint16_t>(data.size())).u32(chunk_offset).u32(total_len).u16(0);
    writer.u32(base::crc32c(out)).bytes(data);
    return out;
}

std::expected<std::vector<Bytes>, HsChunkError> fragment_handshake_message(std::uint32_t message_id,
                                                                           std::uint16_t inner_payload_type,
                                                                           ByteView message) {
    constexpr std::size_t kMaxLen = kMaxChunks * HsChunkPacket::kMaxDataLen;
    if (message.empty()) return fail(ChunkEmpty{});
    if (message.size() > kMaxLen) return fail(MessageTooLarge{message.size(), kMaxLen});

    HsChunkPacket chunk;
    chunk.message_id = message_id;
    chunk.inner_payload_type = inner_payload_type;
    chunk.chunk_count = static_cast<std::uint16_t>((message.size() - 1) / HsChunkPacket::kMaxDataLen + 1);
    chunk.total_len = static_cast<std::uint32_t>(message.size());

    std::vector<Bytes> packets;
    for (; chunk.chunk_index < chunk.chunk_count; ++chunk.chunk_index) {
        const ByteView rest = message.subspan(chunk.chunk_offset);
        const ByteView data = rest.first(std::min(rest.size(), HsChunkPacket::kMaxDataLen));
        chunk.data.assign(data.begin(), data.end());
        packets.push_back(chunk.encode());
        chunk.chunk_offset += static_cast<std::uint32_t>(data.size());
    }
    return packets;
}

std::expected<std::optional<HsChunkReassembler::Message>, HsChunkError> HsChunkReassembler::feed(
    HsChunkPacket chunk) {
    if (chunk.total_len > max_message_len_) return fail(MessageTooLarge{chunk.total_len, max_message_len_});
    auto found = assemblies_.find(chunk.message_id);
    if (found == assemblies_.end()) {
        if (assemblies_.size() >= kMaxMessages) return fail(TooManyMessages{kMaxMessages});
        Assembly fresh{chunk.total_len, chunk.inner_payload_type, chunk.chunk_count};
        found = assemblies_.emplace(chunk.message_id, std::move(fresh)).first;
    }
    Assembly& assembly = found->second;
    if (chunk.total_len != assembly.total_len || chunk.inner_payload_type != assembly.inner_payload_type ||
        chunk.chunk_count != assembly.chunk_count) {
        assemblies_.erase(found);
        return fail(ChunkInconsistent{});
    }
    if (assembly.chunks.contains(chunk.chunk_offset)) return std::nullopt;

    assembly.received += chunk.data.size();
    // Overlapping chunks can never form a message. Without this check, an unauthenticated peer could fill the
    // memory with them.
    if (assembly.received > assembly.total_len) {
        const MessageGap gap{assembly.total_len, assembly.received};
        assemblies_.erase(found);
        return fail(gap);
    }
    assembly.chunks.emplace(chunk.chunk_offset, std::move(chunk.data));
    if (assembly.received != assembly.total_len || assembly.chunks.size() != assembly.chunk_count)
        return std::nullopt;

    const Assembly complete = std::move(assembly);
    assemblies_.erase(found);
    TRY(Bytes bytes, join(complete));
    return Message{chunk.message_id, complete.inner_payload_type, std::move(bytes)};
}

std::expected<Bytes, HsChunkError> HsChunkReassembler::join(const Assembly& assembly) {
    Bytes message;
    message.reserve(assembly.total_len);
    for (const auto& [offset, data] : assembly.chunks) {
        if (offset != message.size()) return fail(MessageGap{message.size(), offset});
        message.insert(message.end(), data.begin(), data.end());
    }
    return message;
}

}  // namespace quillomar::protocol
