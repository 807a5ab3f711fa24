#include "protocol/handshake/source_cookie.h"

#include <sodium.h>

namespace quillomar::protocol {
namespace {

constexpr std::uint8_t kVersion = 1;
constexpr std::size_t kMacLen = 32;

}  // namespace

Bytes SourceCookie::encode(const crypto::Secret32& key) const {
    Bytes out;
    base::ByteWriter writer(out);
    writer.u8(kVersion).u8(key_id).u32(minute).u64(connection_id);
    writer.u8(address.is_v4() ? 4 : 6).bytes(address.octets()).bytes(candidate_nonce).bytes(retry_nonce);
    // HKDF-Extract is HMAC-SHA-256 with the salt as the key.
    const crypto::Secret32 mac = crypto::default_suite().hkdf_extract(key.view(), out);
    writer.bytes(mac.view());
    return out;
}

std::optional<SourceCookie> SourceCookie::decode(ByteView cookie) {
    base::ByteReader reader(cookie);
    if (reader.u8() != kVersion) return std::nullopt;
    SourceCookie fields;
    fields.key_id = reader.u8();
    fields.minute = reader.u32();
    fields.connection_id = reader.u64();
    switch (reader.u8()) {
        case 4: fields.address = base::IpAddress::v4(reader.array<4>()); break;
        case 6: fields.address = base::IpAddress::v6(reader.array<16>()); break;
        default: return std::nullopt;
    }
    fields.candidate_nonce = reader.array<32>();
    fields.retry_nonce = reader.array<16>();
    reader.take(kMacLen);
    return reader.finished() ? std::optional(fields) : std::nullopt;
}

bool SourceCookie::is_encoded_as(ByteView cookie, const crypto::Secret32& key) const {
    const Bytes own = encode(key);
    return own.size() == cookie.size() && sodium_memcmp(own.data(), cookie.data(), own.size()) == 0;
}

}  // namespace quillomar::protocol
