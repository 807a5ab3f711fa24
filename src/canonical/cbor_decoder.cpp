#include "canonical/cbor_decoder.h"

#include "base/result.h"
#include "base/utf8.h"

namespace quillomar::canonical {
namespace {

using enum ZqCborError;

struct CanonicalDecodeLimits {
    std::uint64_t max_body_len = 65536;
    std::uint64_t max_depth = 16;  ///< the outermost item has depth 0
    std::uint64_t max_map_entries = 64;
    std::uint64_t max_array_entries = 256;
    std::uint64_t max_string_len = 16384;
};
constexpr CanonicalDecodeLimits kLimits;

class Decoder {
 public:
    explicit Decoder(ByteView input) : input_(input), reader_(input) {}

    std::expected<ZqCborValue, ZqCborError> decode_canonical_item(std::uint64_t depth) {
        if (depth > kLimits.max_depth) return fail(DepthLimitExceeded);
        if (reader_.remaining() == 0) return fail(WrongType);
        std::uint8_t first = reader_.u8();
        std::uint8_t info = first & 0x1F;
        if (info == 31) return fail(IndefiniteLength);
        switch (first >> 5) {
            case 0: return read_cbor_argument(info);
            case 1: return fail(NegativeWhereUintRequired);
            case 2: return string(info);
            case 3: return text(info);
            case 4: return array(info, depth);
            case 5: return map(info, depth);
            case 6: return fail(CborTagForbidden);
            default: return simple(info);
        }
    }

    bool finished() const { return reader_.finished(); }

 private:
    std::expected<std::uint64_t, ZqCborError> read_cbor_argument(std::uint8_t info) {
        if (info < 24) return info;
        if (info > 27) return fail(FloatOrSimpleForbidden);
        std::size_t width = std::size_t{1} << (info - 24);
        if (reader_.remaining() < width) return fail(WrongType);
        std::uint64_t argument = 0;
        for (std::uint8_t byte : reader_.take(width)) argument = argument << 8 | byte;
        std::uint64_t smallest = width == 1 ? 24 : std::uint64_t{1} << (4 * width);
        if (argument < smallest) return fail(NonShortestEncoding);
        return argument;
    }

    std::expected<ByteView, ZqCborError> string(std::uint8_t info) {
        TRY(std::uint64_t length, read_cbor_argument(info));
        if (length > kLimits.max_string_len) return fail(StringLengthLimitExceeded);
        if (length > reader_.remaining()) return fail(WrongType);
        return reader_.take(length);
    }

    std::expected<std::string_view, ZqCborError> text(std::uint8_t info) {
        TRY(ByteView content, string(info));
        if (!base::is_utf8(content)) return fail(InvalidUtf8);
        return text_of(content);
    }

    std::expected<ZqCborValue, ZqCborError> array(std::uint8_t info, std::uint64_t depth) {
        TRY(std::uint64_t count, read_cbor_argument(info));
        if (count > kLimits.max_array_entries) return fail(ArrayEntryLimitExceeded);
        ZqCborValue::Array items;
        for (std::uint64_t i = 0; i < count; ++i) {
            TRY(ZqCborValue item, decode_canonical_item(depth + 1));
            items.push_back(std::move(item));
        }
        return items;
    }

    std::expected<ZqCborValue, ZqCborError> map(std::uint8_t info, std::uint64_t depth) {
        TRY(std::uint64_t count, read_cbor_argument(info));
        if (count > kLimits.max_map_entries) return fail(MapEntryLimitExceeded);
        ZqCborValue::Map entries;
        std::string_view previous;
        for (std::uint64_t i = 0; i < count; ++i) {
            std::size_t start = reader_.position();
            TRY(ZqCborValue key, decode_canonical_item(depth + 1));
            if (!key.as<std::string>()) return fail(NonTextSchemaKey);
            std::string_view encoded = text_of(input_.subspan(start, reader_.position() - start));
            if (i > 0 && encoded == previous) return fail(DuplicateMapKey);
            if (i > 0 && encoded < previous) return fail(MapKeyOutOfOrder);
            previous = encoded;
            TRY(ZqCborValue value, decode_canonical_item(depth + 1));
            entries.push_back({std::move(key), std::move(value)});
        }
        return entries;
    }

    static std::expected<ZqCborValue, ZqCborError> simple(std::uint8_t info) {
        if (info == 20) return false;
        if (info == 21) return true;
        return fail(info == 22 ? NullOptionalField : FloatOrSimpleForbidden);
    }

    ByteView input_;
    base::ByteReader reader_;
};

}  // namespace

std::expected<ZqCborValue, ZqCborError> decode_canonical_limited(ByteView input) {
    if (input.size() > kLimits.max_body_len) return fail(BodyTooLarge);
    Decoder decoder(input);
    TRY(ZqCborValue value, decoder.decode_canonical_item(0));
    if (!decoder.finished()) return fail(FloatOrSimpleForbidden);
    return value;
}

}  // namespace quillomar::canonical
