#include "canonical/cbor_encoder.h"

#include <algorithm>

namespace quillomar::canonical {
namespace {

struct EncodedEntry {
    Bytes bytes;  ///< the key, followed by the value
    std::size_t key_len = 0;

    std::string_view key() const { return text_of(ByteView(bytes).first(key_len)); }
};

class Encoder {
 public:
    explicit Encoder(Bytes& out) : out_(out) {}

    Outcome<ZqCborError> operator()(std::uint64_t number) {
        write_type_value(0, number, out_);
        return {};
    }

    Outcome<ZqCborError> operator()(bool truth) {
        out_.push_back(truth ? 0xF5 : 0xF4);
        return {};
    }

    Outcome<ZqCborError> operator()(const Bytes& bytes) { return string(2, bytes); }
    Outcome<ZqCborError> operator()(const std::string& text) { return string(3, bytes_of(text)); }

    Outcome<ZqCborError> operator()(const ZqCborValue::Array& items) {
        write_type_value(4, items.size(), out_);
        for (const ZqCborValue& item : items) TRY_DO(encode_into(item, out_));
        return {};
    }

    Outcome<ZqCborError> operator()(const ZqCborValue::Map& entries) {
        std::vector<EncodedEntry> encoded(entries.size());
        for (std::size_t i = 0; i < entries.size(); ++i) {
            TRY_DO(encode_into(entries[i].key, encoded[i].bytes));
            encoded[i].key_len = encoded[i].bytes.size();
            TRY_DO(encode_into(entries[i].value, encoded[i].bytes));
        }
        std::sort(encoded.begin(), encoded.end(),
                  [](const EncodedEntry& a, const EncodedEntry& b) { return a.key() < b.key(); });
        auto twins = std::adjacent_find(
            encoded.begin(), encoded.end(),
            [](const EncodedEntry& a, const EncodedEntry& b) { return a.key() == b.key(); });
        if (twins != encoded.end()) return fail(ZqCborError::DuplicateMapKey);

        write_type_value(5, encoded.size(), out_);
        for (const EncodedEntry& entry : encoded) base::ByteWriter(out_).bytes(entry.bytes);
        return {};
    }

 private:
    Outcome<ZqCborError> string(std::uint8_t major_type, ByteView content) {
        write_type_value(major_type, content.size(), out_);
        base::ByteWriter(out_).bytes(content);
        return {};
    }

    Bytes& out_;
};

}  // namespace

void write_type_value(std::uint8_t major_type, std::uint64_t argument, Bytes& out) {
    base::ByteWriter writer(out);
    auto head = [&](unsigned info) { writer.u8(static_cast<std::uint8_t>(major_type << 5 | info)); };
    if (argument < 24) {
        head(static_cast<unsigned>(argument));
    } else if (argument <= 0xFF) {
        head(24);
        writer.u8(static_cast<std::uint8_t>(argument));
    } else if (argument <= 0xFFFF) {
        head(25);
        writer.u16(static_cast<std::uint16_t>(argument));
    } else if (argument <= 0xFFFFFFFF) {
        head(26);
        writer.u32(static_cast<std::uint32_t>(argument));
    } else {
        head(27);
        writer.u64(argument);
    }
}

Outcome<ZqCborError> encode_into(const ZqCborValue& value, Bytes& out) {
    return std::visit(Encoder(out), value.content);
}

std::expected<Bytes, ZqCborError> encode_canonical(const ZqCborValue& value) {
    Bytes out;
    TRY_DO(encode_into(value, out));
    return out;
}

}  // namespace quillomar::canonical
