#include "protocol/clipboard/clipboard.h"

#include <algorithm>

#include "base/crc32c.h"
#include "base/utf8.h"

namespace quillomar::protocol {
namespace {

using namespace clipboard_payload_error;
using namespace clipboard_chunk_error;
using base::ByteReader;
using base::ByteWriter;

// First byte of each message
constexpr std::uint8_t kTextForm = 1;
constexpr std::uint8_t kChunkForm = 2;
constexpr std::uint8_t kAckForm = 3;

constexpr std::size_t kTextHeaderLen = 10;
constexpr std::size_t kTextCrcOffset = 6;
constexpr std::size_t kChunkHeaderLen = 50;
constexpr std::size_t kAckHeaderLen = 10;
constexpr std::uint8_t kChunkVersion = 1;

std::uint32_t text_crc(ByteView header, ByteView text) {
    return base::crc32c(text, base::crc32c(header.first(kTextCrcOffset)));
}

/// Reads the beginning that chunks and their acknowledgements share. Returns the byte between the version and
/// the reserved byte.
std::expected<std::uint8_t, ClipboardChunkError> read_head(ByteReader& reader, std::uint8_t form,
                                                           std::size_t len) {
    if (reader.remaining() < len) return fail(TooShort{reader.remaining()});
    if (std::uint8_t actual = reader.u8(); actual != form) return fail(WrongFormat{actual});
    if (std::uint8_t version = reader.u8(); version != kChunkVersion)
        return fail(UnsupportedVersion{version});
    std::uint8_t middle = reader.u8();
    if (reader.u8() != 0) return fail(ReservedNonZero{});
    return middle;
}

template <typename WireError, typename Message>
std::expected<ClipboardWire, ClipboardWireError> to_wire(Message message) {
    if (!message) return fail(WireError{message.error()});
    return *std::move(message);
}

}  // namespace

std::expected<ClipboardPayload, ClipboardPayloadError> ClipboardPayload::new_text(std::string text) {
    if (text.size() > kMaxClipboardTextLen) return fail(ContentTooLarge{text.size()});
    return ClipboardPayload{std::move(text)};
}

std::expected<Bytes, ClipboardPayloadError> ClipboardPayload::encode() const {
    if (content.size() > kMaxClipboardTextLen) return fail(ContentTooLarge{content.size()});
    Bytes out;
    out.reserve(kTextHeaderLen + content.size());
    ByteWriter writer(out);
    writer.u8(kTextForm).u8(0).u32(static_cast<std::uint32_t>(content.size()));
    writer.u32(text_crc(out, bytes_of(content))).text(content);
    return out;
}

std::expected<ClipboardPayload, ClipboardPayloadError> ClipboardPayload::decode(ByteView payload) {
    if (payload.size() < kTextHeaderLen) return fail(BufferTooSmall{payload.size()});
    ByteReader reader(payload);
    std::uint8_t format = reader.u8();
    std::uint8_t compression = reader.u8();
    std::size_t length = reader.u32();
    std::uint32_t declared_crc = reader.u32();
    ByteView text = reader.rest();
    if (length != text.size()) return fail(LengthMismatch{length, text.size()});
    if (std::uint32_t computed = text_crc(payload, text); computed != declared_crc) {
        return fail(BadCrc{computed, declared_crc});
    }
    if (format != kTextForm) return fail(UnsupportedFormat{format});
    if (compression != 0) return fail(UnsupportedCompression{compression});
    return new_text(std::string(text_of(text)));
}

std::expected<std::string, ClipboardPayloadError> ClipboardPayload::text() const {
    if (content.size() > kMaxClipboardTextLen) return fail(ContentTooLarge{content.size()});
    if (!base::is_utf8(content)) return fail(InvalidUtf8{});
    return content;
}

Outcome<ClipboardChunkError> ClipboardChunk::check() const {
    if (total_bytes == 0) return fail(EmptyText{});
    if (total_bytes > kMaxClipboardTextLen) return fail(TextTooLarge{total_bytes});
    if (chunk_size < kMinSize || chunk_size > kMaxSize) return fail(BadChunkSize{chunk_size});
    std::size_t count = (total_bytes + chunk_size - 1) / chunk_size;
    if (chunk_count != count) return fail(CountMismatch{chunk_count, count});
    if (chunk_index >= chunk_count) return fail(IndexOutOfRange{chunk_index, chunk_count});
    std::size_t len = std::min<std::size_t>(chunk_size, total_bytes - std::size_t{chunk_index} * chunk_size);
    if (data.size() != len) return fail(DataLenMismatch{len, data.size()});
    return {};
}

Bytes announce_too_large_text(std::size_t length) {
    Bytes out;
    ByteWriter(out)
        .u8(kChunkForm)
        .u8(kChunkVersion)
        .u8(0)
        .u8(0)
        .u32(0)
        .u32(static_cast<std::uint32_t>(std::min<std::size_t>(length, UINT32_MAX)));
    out.resize(kChunkHeaderLen);
    return out;
}

std::expected<ClipboardChunk, ClipboardChunkError> ClipboardChunk::decode(ByteView payload) {
    ByteReader reader(payload);
    ClipboardChunk chunk;
    TRY(chunk.chunk_flags, read_head(reader, kChunkForm, kChunkHeaderLen));
    chunk.transfer_id = reader.u32();
    chunk.total_bytes = reader.u32();
    chunk.chunk_size = reader.u16();
    chunk.chunk_count = reader.u16();
    chunk.chunk_index = reader.u16();
    chunk.text_sha256 = reader.array<32>();
    ByteView data = reader.rest();
    chunk.data.assign(data.begin(), data.end());
    TRY_DO(chunk.check());
    return chunk;
}

std::expected<Bytes, ClipboardChunkError> ClipboardChunk::encode() const {
    TRY_DO(check());
    Bytes out;
    out.reserve(kChunkHeaderLen + data.size());
    ByteWriter(out)
        .u8(kChunkForm)
        .u8(kChunkVersion)
        .u8(chunk_flags)
        .u8(0)
        .u32(transfer_id)
        .u32(total_bytes)
        .u16(chunk_size)
        .u16(chunk_count)
        .u16(chunk_index)
        .bytes(text_sha256)
        .bytes(data);
    return out;
}

ClipboardChunkAck ClipboardChunkAck::partial(std::uint32_t transfer_id, const std::vector<bool>& received) {
    ClipboardChunkAck ack;
    ack.transfer_id = transfer_id;
    ack.chunk_count = static_cast<std::uint16_t>(received.size());
    ack.received_bitmap.resize((received.size() + 7) / 8);
    for (std::size_t i = 0; i < received.size(); ++i) {
        if (received[i]) ack.received_bitmap[i / 8] |= static_cast<std::uint8_t>(0x80 >> i % 8);
    }
    return ack;
}

Outcome<ClipboardChunkError> ClipboardChunkAck::check() const {
    if (chunk_count > kMaxCount) return fail(CountTooLarge{chunk_count});
    std::size_t len = (std::size_t{chunk_count} + 7) / 8;
    if (received_bitmap.size() != len) return fail(BitmapLen{len, received_bitmap.size()});
    if (status == ClipboardAckStatus::Partial && chunk_count == 0) return fail(CountMismatch{0, 1});
    if (chunk_count % 8 != 0 && (received_bitmap.back() & 0xFF >> chunk_count % 8) != 0)
        return fail(BitmapPadding{});
    return {};
}

std::expected<ClipboardChunkAck, ClipboardChunkError> ClipboardChunkAck::decode(ByteView payload) {
    ByteReader reader(payload);
    ClipboardChunkAck ack;
    TRY(std::uint8_t status, read_head(reader, kAckForm, kAckHeaderLen));
    const auto known_status = base::enumerator<ClipboardAckStatus>(status);
    if (!known_status) return fail(UnknownStatus{status});
    ack.status = *known_status;
    ack.transfer_id = reader.u32();
    ack.chunk_count = reader.u16();
    ByteView bitmap = reader.rest();
    ack.received_bitmap.assign(bitmap.begin(), bitmap.end());
    TRY_DO(ack.check());
    return ack;
}

std::expected<Bytes, ClipboardChunkError> ClipboardChunkAck::encode() const {
    TRY_DO(check());
    Bytes out;
    ByteWriter(out)
        .u8(kAckForm)
        .u8(kChunkVersion)
        .u8(static_cast<std::uint8_t>(status))
        .u8(0)
        .u32(transfer_id)
        .u16(chunk_count)
        .bytes(received_bitmap);
    return out;
}

std::expected<ClipboardWire, ClipboardWireError> decode_clipboard_wire(ByteView payload) {
    if (payload.empty()) return fail(clipboard_wire_error::Empty{});
    if (payload[0] == kChunkForm)
        return to_wire<clipboard_wire_error::Chunk>(ClipboardChunk::decode(payload));
    if (payload[0] == kAckForm)
        return to_wire<clipboard_wire_error::Chunk>(ClipboardChunkAck::decode(payload));
    return to_wire<clipboard_wire_error::Text>(ClipboardPayload::decode(payload));
}

}  // namespace quillomar::protocol
