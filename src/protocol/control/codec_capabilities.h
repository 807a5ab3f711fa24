#pragma once

#include <cstdint>
#include <expected>

#include "base/bytes.h"
#include "base/video_codec.h"
#include "protocol/error.h"

namespace quillomar::protocol {

/// The codecs that a host can encode. Sent as an extension of the host's test-delay probes.
struct CodecCapabilities {
    static constexpr std::uint16_t kExtension = 4;

    std::uint16_t mask = 0;  ///< bit n is set for the codec with the number n

    bool has(VideoCodec codec) const { return (mask >> static_cast<std::uint8_t>(codec) & 1) != 0; }

    static std::expected<CodecCapabilities, ProtocolError> decode(ByteView value);
    Bytes encode() const;
    DEBUG_FIELDS(CodecCapabilities, mask)
};

}  // namespace quillomar::protocol
