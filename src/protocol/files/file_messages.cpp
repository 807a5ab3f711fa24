#include "protocol/files/file_messages.h"

#include "base/crc32c.h"
#include "base/result.h"
#include "base/utf8.h"
#include "crypto/suite.h"

namespace quillomar::protocol {
namespace {

using namespace file_payload_error;
using base::ByteReader;
using base::ByteWriter;

constexpr std::uint8_t kVersion = 1;
constexpr std::size_t kMaxTextLen = 768;
constexpr std::size_t kMaxDigestLen = 64;
constexpr std::uint8_t kLastDigestKind = 2;
constexpr std::uint8_t kLastEntryKind = 3;
constexpr std::uint8_t kLastDecision = 2;
constexpr std::size_t kBlockHeaderLen = FilePrefix::kLen + 26;
constexpr std::size_t kBlockCrcLen = 4;

std::size_t whole_len(const ByteReader& reader) { return reader.position() + reader.remaining(); }

Outcome<FilePayloadError> need(const ByteReader& reader, std::size_t count) {
    if (reader.remaining() < count) return fail(TooShort{whole_len(reader)});
    return {};
}

/// Checks that exactly `count` bytes remain in the body.
Outcome<FilePayloadError> need_last(const ByteReader& reader, std::size_t count) {
    TRY_DO(need(reader, count));
    if (reader.remaining() > count) {
        return fail(BlockDataLengthMismatch{reader.position() + count, whole_len(reader)});
    }
    return {};
}

Outcome<FilePayloadError> read_text(ByteReader& reader, std::string& text) {
    TRY_DO(need(reader, 2));
    std::size_t length = reader.u16();
    if (length > kMaxTextLen) return fail(StringTooLarge{length, kMaxTextLen});
    TRY_DO(need(reader, length));
    text = text_of(reader.take(length));
    if (!base::is_utf8(text)) return fail(BadUtf8{});
    return {};
}

Outcome<FilePayloadError> write_text(ByteWriter& writer, std::string_view text) {
    if (text.size() > kMaxTextLen) return fail(StringTooLarge{text.size(), kMaxTextLen});
    writer.u16(static_cast<std::uint16_t>(text.size())).text(text);
    return {};
}

/// Reads the digest at the end of a body.
Outcome<FilePayloadError> read_digest(ByteReader& reader, std::uint8_t& kind, Bytes& digest) {
    TRY_DO(need(reader, 3));
    kind = reader.u8();
    if (kind > kLastDigestKind) return fail(UnknownEnum{kind});
    std::size_t length = reader.u16();
    if (length > kMaxDigestLen) return fail(DigestTooLarge{length, kMaxDigestLen});
    TRY_DO(need_last(reader, length));
    ByteView bytes = reader.rest();
    digest.assign(bytes.begin(), bytes.end());
    return {};
}

Outcome<FilePayloadError> write_digest(ByteWriter& writer, std::uint8_t kind, ByteView digest) {
    if (digest.size() > kMaxDigestLen) return fail(DigestTooLarge{digest.size(), kMaxDigestLen});
    writer.u8(kind).u16(static_cast<std::uint16_t>(digest.size())).bytes(digest);
    return {};
}

FilePrefix read_prefix(ByteReader& reader) {
    FilePrefix prefix;
    prefix.transfer_id = reader.u64();
    prefix.word = reader.u32();
    prefix.flags = reader.u8();
    return prefix;
}

bool is_file_payload(PayloadType type) {
    return type >= PayloadType::FileOpen && type <= PayloadType::FileDigest;
}

Outcome<FilePayloadError> check_message(PayloadType type, std::size_t len) {
    if (!is_file_payload(type) || type == PayloadType::FileBlock) return fail(NotFilePayload{type});
    if (len > FileMessage::kMaxLen) return fail(NonBlockTooLarge{len, FileMessage::kMaxLen});
    return {};
}

Outcome<FilePayloadError> check_block_data(std::uint64_t offset, std::size_t len,
                                           std::uint64_t negotiated_size) {
    if (len > FileBlock::kMaxDataLen) return fail(BlockDataTooLarge{len, FileBlock::kMaxDataLen});
    if (len == 0) return fail(EmptyBlock{offset});
    if (offset > negotiated_size || len > negotiated_size - offset) {
        return fail(BlockOutOfRange{offset, len, negotiated_size});
    }
    return {};
}

}  // namespace

void FilePrefix::write(Bytes& out) const {
    ByteWriter(out).u8(kVersion).u64(transfer_id).u32(word).u8(flags);
}

FileResult<FileMessage> FileMessage::create(PayloadType type, const FilePrefix& prefix, Bytes body) {
    TRY_DO(check_message(type, FilePrefix::kLen + body.size()));
    return FileMessage{type, prefix, std::move(body)};
}

FileResult<FileMessage> FileMessage::decode(PayloadType type, ByteView payload) {
    if (!is_file_payload(type)) return fail(NotFilePayload{type});
    ByteReader reader(payload);
    TRY_DO(need(reader, FilePrefix::kLen));
    if (std::uint8_t version = reader.u8(); version != kVersion) return fail(BadVersion{version});
    FilePrefix prefix = read_prefix(reader);
    TRY_DO(check_message(type, payload.size()));
    ByteView body = reader.rest();
    return FileMessage{type, prefix, to_bytes(body)};
}

FileResult<Bytes> FileMessage::encode() const {
    TRY_DO(check_message(payload_type, FilePrefix::kLen + body.size()));
    Bytes out;
    out.reserve(FilePrefix::kLen + body.size());
    prefix.write(out);
    ByteWriter(out).bytes(body);
    return out;
}

FileResult<FileBlock> FileBlock::build(const FilePrefix& prefix, std::uint64_t block_index,
                                       std::uint64_t offset, std::uint64_t negotiated_size, ByteView data) {
    TRY_DO(check_block_data(offset, data.size(), negotiated_size));
    return FileBlock{prefix, block_index, offset, negotiated_size, to_bytes(data)};
}

Outcome<FilePayloadError> FileBlock::check() const {
    return check_block_data(offset, data.size(), negotiated_size);
}

FileResult<FileBlock> FileBlock::decode(ByteView payload) {
    ByteReader reader(payload);
    TRY_DO(need(reader, kBlockHeaderLen + kBlockCrcLen));
    if (std::uint8_t version = reader.u8(); version != kVersion) return fail(BadVersion{version});
    FilePrefix prefix = read_prefix(reader);
    std::uint64_t block_index = reader.u64();
    std::uint64_t offset = reader.u64();
    std::uint64_t negotiated_size = reader.u64();
    std::size_t data_len = reader.u16();
    if (std::size_t declared = kBlockHeaderLen + data_len + kBlockCrcLen; declared != payload.size()) {
        return fail(BlockDataLengthMismatch{declared, payload.size()});
    }
    TRY_DO(check_block_data(offset, data_len, negotiated_size));
    ByteView data = reader.take(data_len);
    std::uint32_t declared_crc = reader.u32();
    if (std::uint32_t computed = base::crc32c(data); computed != declared_crc) {
        return fail(BadBlockCrc{computed, declared_crc});
    }
    return FileBlock{prefix, block_index, offset, negotiated_size, to_bytes(data)};
}

Bytes FileBlock::encode() const {
    Bytes out;
    out.reserve(kBlockHeaderLen + data.size() + kBlockCrcLen + crypto::kAeadTagLen);  // encrypted in place
    prefix.write(out);
    ByteWriter(out)
        .u64(block_index)
        .u64(offset)
        .u64(negotiated_size)
        .u16(static_cast<std::uint16_t>(data.size()))
        .bytes(data)
        .u32(base::crc32c(data));
    return out;
}

FileResult<FileOpen> FileOpen::decode_body(ByteView body) {
    if (body.size() != 19) return fail(TooShort{body.size()});
    ByteReader reader(body);
    FileOpen open;
    open.capabilities = reader.u8() & (kRead | kList | kWrite);
    open.jobs = reader.u16();
    open.file_bytes = reader.u64();
    open.queued_bytes = reader.u64();
    return open;
}

Bytes FileOpen::encode_body() const {
    Bytes out;
    ByteWriter(out).u8(capabilities).u16(jobs).u64(file_bytes).u64(queued_bytes);
    return out;
}

FileResult<FileListDir> FileListDir::decode_body(ByteView body) {
    ByteReader reader(body);
    FileListDir list;
    TRY_DO(read_text(reader, list.root));
    TRY_DO(read_text(reader, list.path));
    TRY_DO(need(reader, 7));
    list.cursor = reader.u32();
    list.page_size = reader.u16();
    list.include_hidden = reader.u8() != 0;
    // Older versions of the message end here or after the next byte.
    if (reader.remaining() > 0) list.recursive = reader.u8() != 0;
    if (reader.remaining() == 0) return list;
    TRY_DO(need_last(reader, 14));
    list.max_depth = reader.u16();
    list.max_files = reader.u32();
    list.max_bytes = reader.u64();
    return list;
}

FileResult<Bytes> FileListDir::encode_body() const {
    Bytes out;
    ByteWriter writer(out);
    TRY_DO(write_text(writer, root));
    TRY_DO(write_text(writer, path));
    writer.u32(cursor)
        .u16(page_size)
        .u8(include_hidden)
        .u8(recursive)
        .u16(max_depth)
        .u32(max_files)
        .u64(max_bytes);
    return out;
}

FileResult<FileListDirResult> FileListDirResult::decode_body(ByteView body) {
    ByteReader reader(body);
    FileListDirResult result;
    TRY_DO(read_text(reader, result.root));
    TRY_DO(read_text(reader, result.path));
    TRY_DO(need(reader, 2));
    std::size_t count = reader.u16();
    if (count > kMaxEntries) return fail(TooManyEntries{count, kMaxEntries});
    for (std::size_t i = 0; i < count; ++i) {
        FileListEntry& entry = result.entries.emplace_back();
        TRY_DO(read_text(reader, entry.name));
        TRY_DO(read_text(reader, entry.path));
        TRY_DO(need(reader, 19));
        entry.kind = reader.u8();
        if (entry.kind > kLastEntryKind) return fail(UnknownEnum{entry.kind});
        entry.size = reader.u64();
        entry.modified = reader.u64();
        entry.flag = reader.u8() != 0;
        entry.read_only = reader.u8() != 0;
    }
    TRY_DO(need_last(reader, 4));
    result.next_cursor = reader.u32();
    return result;
}

FileResult<Bytes> FileListDirResult::encode_body() const {
    if (entries.size() > kMaxEntries) return fail(TooManyEntries{entries.size(), kMaxEntries});
    Bytes out;
    ByteWriter writer(out);
    TRY_DO(write_text(writer, root));
    TRY_DO(write_text(writer, path));
    writer.u16(static_cast<std::uint16_t>(entries.size()));
    for (const FileListEntry& entry : entries) {
        TRY_DO(write_text(writer, entry.name));
        TRY_DO(write_text(writer, entry.path));
        writer.u8(entry.kind).u64(entry.size).u64(entry.modified).u8(entry.flag).u8(entry.read_only);
    }
    writer.u32(next_cursor);
    return out;
}

FileResult<FileReadRequest> FileReadRequest::decode_body(ByteView body) {
    ByteReader reader(body);
    FileReadRequest request;
    TRY_DO(read_text(reader, request.root));
    TRY_DO(read_text(reader, request.path));
    TRY_DO(read_text(reader, request.name));
    TRY_DO(need_last(reader, 8));
    request.size = reader.u64();
    return request;
}

FileResult<Bytes> FileReadRequest::encode_body() const {
    Bytes out;
    ByteWriter writer(out);
    TRY_DO(write_text(writer, root));
    TRY_DO(write_text(writer, path));
    TRY_DO(write_text(writer, name));
    writer.u64(size);
    return out;
}

FileResult<FileWriteDecision> FileWriteDecision::decode_body(ByteView body) {
    ByteReader reader(body);
    FileWriteDecision answer;
    TRY_DO(need(reader, 1));
    answer.decision = reader.u8();
    if (answer.decision > kLastDecision) return fail(UnknownEnum{answer.decision});
    TRY_DO(need(reader, 8));
    answer.offset = reader.u64();
    TRY_DO(read_text(reader, answer.name));
    TRY_DO(need_last(reader, 0));
    return answer;
}

FileResult<Bytes> FileWriteDecision::encode_body() const {
    Bytes out;
    ByteWriter writer(out);
    writer.u8(decision).u64(offset);
    TRY_DO(write_text(writer, name));
    return out;
}

FileResult<FileBlockAck> FileBlockAck::decode_body(ByteView body) {
    ByteReader reader(body);
    TRY_DO(need_last(reader, 16));
    std::uint64_t acked_index = reader.u64();
    return FileBlockAck{acked_index, reader.u64()};
}

Bytes FileBlockAck::encode_body() const {
    Bytes out;
    ByteWriter(out).u64(acked_index).u64(acked_bytes);
    return out;
}

FileResult<FileDigest> FileDigest::decode_body(ByteView body) {
    ByteReader reader(body);
    FileDigest announced;
    TRY_DO(need(reader, 16));
    announced.file_size = reader.u64();
    announced.value = reader.u64();
    TRY_DO(read_digest(reader, announced.digest_kind, announced.digest));
    return announced;
}

FileResult<Bytes> FileDigest::encode_body() const {
    Bytes out;
    ByteWriter writer(out);
    writer.u64(file_size).u64(value);
    TRY_DO(write_digest(writer, digest_kind, digest));
    return out;
}

FileResult<FileDone> FileDone::decode_body(ByteView body) {
    ByteReader reader(body);
    FileDone done;
    TRY_DO(need(reader, 8));
    done.final_size = reader.u64();
    TRY_DO(read_digest(reader, done.digest_kind, done.digest));
    return done;
}

FileResult<Bytes> FileDone::encode_body() const {
    Bytes out;
    ByteWriter writer(out);
    writer.u64(final_size);
    TRY_DO(write_digest(writer, digest_kind, digest));
    return out;
}

}  // namespace quillomar::protocol
