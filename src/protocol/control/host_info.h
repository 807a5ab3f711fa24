#pragma once

#include <cstdint>
#include <expected>

#include "base/bytes.h"
#include "protocol/control/host_version.h"
#include "protocol/error.h"

namespace quillomar::protocol {

/// Requests information about the host, and states the controller's capabilities.
struct HostInfoRequestBody {
    static constexpr std::uint32_t kChunkedClipboard = 1;
    /// After its first display hint, the controller sends its video options, so the host's video can wait for
    /// them.
    static constexpr std::uint32_t kOptionsAfterHint = 2;

    std::uint32_t capabilities = 0;

    /// Returns no capabilities if the body is invalid.
    static HostInfoRequestBody decode(ByteView payload);
    Bytes encode() const;
    DEBUG_FIELDS(HostInfoRequestBody, capabilities)
};

enum class HostPlatform : std::uint8_t { Macos = 1, Windows = 2, Linux = 3 };

/// The host's answer.
struct HostInfoBody {
    static constexpr std::uint32_t kChunkedClipboard = 1;
    /// The host answers a repeated file request again.
    static constexpr std::uint32_t kRepeatedFileRequests = 2;

    HostVersion version;
    HostPlatform platform = HostPlatform::Macos;
    std::uint32_t capabilities = 0;

    static std::expected<HostInfoBody, ProtocolError> decode(ByteView payload);
    Bytes encode() const;
    DEBUG_FIELDS(HostInfoBody, version, platform, capabilities)
};

}  // namespace quillomar::protocol
