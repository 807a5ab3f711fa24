#include "protocol/control/codec_capabilities.h"

#include <fmt/format.h>

#include "base/result.h"

namespace quillomar::protocol {
namespace {

using protocol_error::CodecHint;

constexpr std::uint8_t kVersion = 1;
constexpr std::size_t kLen = 3;

}  // namespace

std::expected<CodecCapabilities, ProtocolError> CodecCapabilities::decode(ByteView value) {
    if (value.size() < kLen)
        return fail(CodecHint{fmt::format("codec hint too short: {} bytes", value.size())});
    base::ByteReader reader(value);
    if (std::uint8_t version = reader.u8(); version != kVersion) {
        return fail(CodecHint{fmt::format("unsupported codec hint version: {}", version)});
    }
    return CodecCapabilities{reader.u16()};
}

Bytes CodecCapabilities::encode() const {
    Bytes out;
    base::ByteWriter(out).u8(kVersion).u16(mask);
    return out;
}

}  // namespace quillomar::protocol
