#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string_view>
#include <variant>

#include "base/channel.h"
#include "base/clock.h"
#include "client/video/decoder_output_watch.h"
#include "codec/video_decoder.h"
#include "protocol/control/display_negotiation.h"
#include "protocol/video/cursor.h"
#include "protocol/video/video_assembly.h"

namespace quillomar::client {

/// What was known when an encoded frame was complete; it stays with the picture.
struct FrameContext {
    std::uint64_t arrived_us = 0;  ///< our own clock, since the Unix epoch
    std::optional<protocol::CursorPosition> cursor_position;
    std::shared_ptr<const protocol::CursorShape> cursor_shape;  ///< with its pixels; may be missing
    std::optional<protocol::DisplayNegotiation> display;
};

/// One encoded frame on its way to the decoder.
struct DecodeJob {
    protocol::AssembledVideoFrame frame;
    FrameContext context;
};

/// A decoded picture on its way to the screen.
struct VideoFrame {
    codec::DecodedFrame picture{};
    std::uint64_t frame_id = 0;
    std::uint64_t captured_us = 0;  ///< the host's clock
    FrameContext context{};
    Duration frame_interval{};
    Duration decode_duration{};
};

/// What the decode worker tells the I/O loop.
namespace decode_result {

struct Picture {
    VideoFrame frame;
};
/// Nothing can be shown before the next keyframe.
struct KeyframeNeeded {
    std::string_view reason;
};
/// The decoder was replaced, or should have been.
struct DecoderEvent {
    std::string_view reason;
};
struct CodecUnusable {
    std::string_view reason;
    VideoCodec codec;
};
struct DecoderFailing {
    DecoderTrouble trouble;
    VideoCodec codec;
    std::uint32_t width;  ///< of its last picture
    std::uint32_t height;
};

}  // namespace decode_result

using DecodedFrameResult =
    std::variant<decode_result::Picture, decode_result::KeyframeNeeded, decode_result::DecoderEvent,
                 decode_result::CodecUnusable, decode_result::DecoderFailing>;

/// Both are bounded, so that a slow decoder sheds frames instead of filling the memory.
using DecodeJobs = base::Channel<DecodeJob>;
constexpr std::size_t kDecodeJobs = 16;
using DecodedFrameResults = base::Channel<DecodedFrameResult>;
constexpr std::size_t kDecodedFrameResults = 54;

}  // namespace quillomar::client
