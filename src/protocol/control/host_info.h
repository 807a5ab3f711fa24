#pragma once

#include <cstdint>
#include <expected>

#include "base/bytes.h"
#include "protocol/control/host_version.h"
#include "protocol/error.h"

namespace quillomar::protocol {

/// Asks the host what it is, and says what the controller can do.
struct HostInfoRequestBody {
    static constexpr std::uint32_t kChunkedClipboard = 1;
    /// Its first display hint is followed by its video options, for which the host's video can wait.
    static constexpr std::uint32_t kOptionsAfterHint = 2;

    std::uint32_t capabilities = 0;

    /// A body that can't be read states no capabilities.
    static HostInfoRequestBody decode(ByteView payload);
    Bytes encode() const;
    DEBUG_FIELDS(HostInfoRequestBody, capabilities)
};

enum class HostPlatform : std::uint8_t { Macos = 1, Windows = 2, Linux = 3 };
DEBUG_ENUM(HostPlatform, Macos, Windows, Linux)

/// The host's answer.
struct HostInfoBody {
    static constexpr std::uint32_t kChunkedClipboard = 1;
    /// A file request that comes twice gets its answer twice.
    static constexpr std::uint32_t kRepeatedFileRequests = 2;

    HostVersion version;
    HostPlatform platform = HostPlatform::Macos;
    std::uint32_t capabilities = 0;

    static std::expected<HostInfoBody, ProtocolError> decode(ByteView payload);
    Bytes encode() const;
    DEBUG_FIELDS(HostInfoBody, version, platform, capabilities)
};

}  // namespace quillomar::protocol
