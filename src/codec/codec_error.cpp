/*
 * Turns each kind of codec error into one line of text by visiting the variant.
 */
#include "codec/codec_error.h"

#include <fmt/format.h>

namespace quillomar::codec {
namespace {

using namespace codec_error;

// std::visit needs an overload for every alternative, so a new error type in CodecError doesn't
// compile until it has a message here.
struct Message {
    std::string operator()(const InvalidDimensions& e) const {
        return fmt::format("invalid frame dimensions: {}x{}", e.width, e.height);
    }
    std::string operator()(const InvalidConfig& e) const { return "invalid encoder config: " + e.what; }
    std::string operator()(const UnsupportedPixelFormat& e) const {
        return "unsupported pixel format: " + base::debug(e.format);
    }
    std::string operator()(const PixelBufferSizeMismatch& e) const {
        return fmt::format("pixel buffer mismatch: expected {} bytes, got {}", e.expected, e.actual);
    }
    // For example, a 1280x720 frame in a 1920x1080 stream gives "configured 1920x1080, frame
    // 1280x720".
    std::string operator()(const DimensionsChanged& e) const {
        return fmt::format("frame dims changed mid-stream: configured {}x{}, frame {}x{}", e.configured_width,
                           e.configured_height, e.actual_width, e.actual_height);
    }
    std::string operator()(const ChunkTooLarge& e) const {
        return fmt::format("encoded VP9 chunk too large: max {}, got {}", e.max, e.actual);
    }
    std::string operator()(const DecodedDimensionsInvalid& e) const {
        return fmt::format("decoded picture has invalid dimensions: {}x{}", e.width, e.height);
    }
    std::string operator()(const EncodeFailed& e) const { return "encode failed: " + e.text; }
    // The text is passed on unchanged, so a bind-refused marker in it also appears in the message.
    // is_bind_refusal() looks at the error itself and doesn't depend on this prefix.
    std::string operator()(const DecodeFailed& e) const { return "decode failed: " + e.text; }
};

}  // namespace

std::string message(const CodecError& error) { return std::visit(Message{}, error); }

}  // namespace quillomar::codec
