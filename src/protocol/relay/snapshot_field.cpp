#include "protocol/relay/snapshot_field.h"

#include <zlib.h>

#include <optional>
#include <span>

#include "base/result.h"

namespace quillomar::protocol {
namespace {

constexpr std::size_t kMaxSnapshotLen = 16384;
constexpr int kRawDeflate = -MAX_WBITS;

enum SnapshotEncoding : std::uint8_t { Raw = 0, Deflate = 1 };

/// Returns true for a zlib stream. A raw DEFLATE stream never begins like one: its first block would be a
/// stored one with padding bits that aren't zero.
bool is_zlib(ByteView stream) {
    if (stream.size() < 2) return false;
    bool deflate = (stream[0] & 0x0F) == Z_DEFLATED && stream[0] >> 4 <= 7;
    bool dictionary = (stream[1] & 0x20) != 0;
    return deflate && !dictionary && (stream[0] << 8 | stream[1]) % 31 == 0;
}

z_stream stream_over(ByteView input, std::span<std::uint8_t> output) {
    z_stream stream{};
    stream.next_in = const_cast<Bytef*>(input.data());
    stream.avail_in = static_cast<uInt>(input.size());
    stream.next_out = output.data();
    stream.avail_out = static_cast<uInt>(output.size());
    return stream;
}

/// Returns the raw DEFLATE stream if it is shorter than `limit`, otherwise std::nullopt.
std::optional<Bytes> deflated(ByteView snapshot, std::size_t limit) {
    Bytes out(limit);
    z_stream stream = stream_over(snapshot, out);
    if (deflateInit2(&stream, Z_BEST_COMPRESSION, Z_DEFLATED, kRawDeflate, MAX_MEM_LEVEL,
                     Z_DEFAULT_STRATEGY) != Z_OK) {
        return std::nullopt;
    }
    int result = deflate(&stream, Z_FINISH);
    deflateEnd(&stream);
    if (result != Z_STREAM_END || stream.total_out >= limit) return std::nullopt;
    out.resize(stream.total_out);
    return out;
}

std::optional<Bytes> inflated(ByteView compressed) {
    Bytes out(kMaxSnapshotLen + 1);  // one byte more than allowed, to detect snapshots that are too long
    z_stream stream = stream_over(compressed, out);
    if (inflateInit2(&stream, is_zlib(compressed) ? MAX_WBITS : kRawDeflate) != Z_OK) return std::nullopt;
    int result = inflate(&stream, Z_FINISH);
    inflateEnd(&stream);
    if (result != Z_STREAM_END || stream.avail_in > 0 || stream.total_out > kMaxSnapshotLen)
        return std::nullopt;
    out.resize(stream.total_out);
    return out;
}

}  // namespace

Bytes encode_snapshot_field(ByteView snapshot) {
    Bytes field;
    base::ByteWriter out(field);
    if (auto compressed = deflated(snapshot, snapshot.size())) {
        out.u8(SnapshotEncoding::Deflate).bytes(*compressed);
    } else {
        out.u8(SnapshotEncoding::Raw).bytes(snapshot);
    }
    return field;
}

std::expected<Bytes, std::string> decode_snapshot_field(ByteView field) {
    if (field.empty()) return fail("empty snapshot field");
    ByteView content = field.subspan(1);
    if (field[0] == SnapshotEncoding::Raw) {
        if (content.size() > kMaxSnapshotLen) return fail("raw snapshot too large");
        return to_bytes(content);
    }
    if (field[0] != SnapshotEncoding::Deflate) return fail("bad snapshot encoding flag");
    auto snapshot = inflated(content);
    if (!snapshot) return fail("snapshot inflate failed");
    return *std::move(snapshot);
}

}  // namespace quillomar::protocol
