#pragma once

#include <cstdint>
#include <string>
#include <variant>

#include "platform/capture_types.h"

namespace quillomar::codec {

/// Maximum size of an encoded video frame, in both directions.
inline constexpr std::size_t kMaxCompressedFrame = 8 * 1024 * 1024;

/// Reasons why a video frame could not be encoded or decoded.
namespace codec_error {

struct InvalidDimensions {
    std::uint32_t width;
    std::uint32_t height;
    DEBUG_FIELDS(InvalidDimensions, width, height)
};
struct InvalidConfig {
    std::string what;
    DEBUG_FIELDS(InvalidConfig, what)
};
struct UnsupportedPixelFormat {
    platform::PixelFormat format;
    DEBUG_PAYLOAD(UnsupportedPixelFormat, format)
};
struct PixelBufferSizeMismatch {
    std::uint64_t expected;
    std::size_t actual;
    DEBUG_FIELDS(PixelBufferSizeMismatch, expected, actual)
};
struct DimensionsChanged {
    std::uint32_t configured_width;
    std::uint32_t configured_height;
    std::uint32_t actual_width;
    std::uint32_t actual_height;
    DEBUG_FIELDS(DimensionsChanged, configured_width, configured_height, actual_width, actual_height)
};
struct ChunkTooLarge {
    std::uint64_t max;
    std::size_t actual;
    DEBUG_FIELDS(ChunkTooLarge, max, actual)
};
struct DecodedDimensionsInvalid {
    std::uint32_t width;
    std::uint32_t height;
    DEBUG_FIELDS(DecodedDimensionsInvalid, width, height)
};
struct EncodeFailed {
    std::string text;
    DEBUG_PAYLOAD(EncodeFailed, text)
};
struct DecodeFailed {
    std::string text;
    DEBUG_PAYLOAD(DecodeFailed, text)
};

}  // namespace codec_error

using CodecError =
    std::variant<codec_error::InvalidDimensions, codec_error::InvalidConfig,
                 codec_error::UnsupportedPixelFormat, codec_error::PixelBufferSizeMismatch,
                 codec_error::DimensionsChanged, codec_error::ChunkTooLarge,
                 codec_error::DecodedDimensionsInvalid, codec_error::EncodeFailed, codec_error::DecodeFailed>;

/// Returns a message for users, such as `decode failed: ...`. The host logs the debug form instead.
std::string message(const CodecError& error);

}  // namespace quillomar::codec
