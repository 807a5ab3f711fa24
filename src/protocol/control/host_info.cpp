#include "protocol/control/host_info.h"

#include <fmt/format.h>

#include "base/result.h"

namespace quillomar::protocol {
namespace {

using protocol_error::ControlHostInfo;

constexpr std::uint8_t kVersion = 1;
constexpr std::size_t kHostInfoLen = 12;

}  // namespace

HostInfoRequestBody HostInfoRequestBody::decode(ByteView payload) {
    base::ByteReader reader(payload);
    std::uint8_t version = reader.u8();
    std::uint32_t capabilities = reader.u32();
    return {version == kVersion ? capabilities : 0};
}

Bytes HostInfoRequestBody::encode() const {
    Bytes out;
    base::ByteWriter(out).u8(kVersion).u32(capabilities);
    return out;
}

std::expected<HostInfoBody, ProtocolError> HostInfoBody::decode(ByteView payload) {
    if (payload.size() != kHostInfoLen) {
        return fail(ControlHostInfo{fmt::format("invalid host-info body length: {}", payload.size())});
    }
    base::ByteReader reader(payload);
    if (std::uint8_t version = reader.u8(); version != kVersion) {
        return fail(ControlHostInfo{fmt::format("unsupported host-info body version: {}", version)});
    }
    HostInfoBody body;
    body.version.major = reader.u16();
    body.version.minor = reader.u16();
    body.version.patch = reader.u16();
    const std::uint8_t code = reader.u8();
    const auto platform = base::enumerator<HostPlatform>(code);
    if (!platform) return fail(ControlHostInfo{fmt::format("unknown host platform code: {}", code)});
    body.platform = *platform;
    body.capabilities = reader.u32();
    return body;
}

Bytes HostInfoBody::encode() const {
    Bytes out;
    out.reserve(kHostInfoLen);
    base::ByteWriter(out)
        .u8(kVersion)
        .u16(version.major)
        .u16(version.minor)
        .u16(version.patch)
        .u8(static_cast<std::uint8_t>(platform))
        .u32(capabilities);
    return out;
}

}  // namespace quillomar::protocol
