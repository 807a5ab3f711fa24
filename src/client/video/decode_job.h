#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string_view>
#include <variant>

#include "base/channel.h"
#include "base/clock.h"
#include "client/video/decoder_monitor.h"
#include "codec/video_decoder.h"
#include "protocol/control/display_negotiation.h"
#include "protocol/video/cursor.h"
#include "protocol/video/video_assembly.h"

namespace quillomar::client {

/// Information from the time when an encoded video frame was complete. It accompanies the decoded frame.
struct FrameContext {
    std::uint64_t arrived_us = 0;  ///< this computer's clock, since the Unix epoch
    std::optional<protocol::CursorPosition> cursor_position;
    std::shared_ptr<const protocol::CursorShape> cursor_shape;  ///< includes its pixels; may be nullptr
    std::optional<protocol::DisplayNegotiation> display;
};

/// An encoded video frame for the decoder.
struct DecodeJob {
    protocol::AssembledVideoFrame frame;
    FrameContext context;
};

/// A decoded video frame for the screen.
struct VideoFrame {
    codec::DecodedFrame picture{};
    std::uint64_t frame_id = 0;
    std::uint64_t captured_us = 0;  ///< host's clock
    FrameContext context{};
    Duration frame_interval{};
    Duration decode_duration{};
};

/// Messages from the decode worker to the I/O loop.
namespace decode_result {

struct Picture {
    VideoFrame frame;
};
/// No frame can be shown until the next keyframe.
struct KeyframeNeeded {
    std::string_view reason;
};
/// The decoder was replaced, or replacing it has failed.
struct DecoderEvent {
    std::string_view reason;
};
struct CodecUnusable {
    std::string_view reason;
    VideoCodec codec;
};
struct DecoderFailing {
    DecoderFailure failure;
    VideoCodec codec;
    std::uint32_t width;  ///< size of the last decoded frame
    std::uint32_t height;
};

}  // namespace decode_result

using DecodedFrameResult =
    std::variant<decode_result::Picture, decode_result::KeyframeNeeded, decode_result::DecoderEvent,
                 decode_result::CodecUnusable, decode_result::DecoderFailing>;

/// Both channels are bounded, so that a slow decoder drops frames instead of filling the memory.
using DecodeJobs = base::Channel<DecodeJob>;
constexpr std::size_t kDecodeJobs = 16;
using DecodedFrameResults = base::Channel<DecodedFrameResult>;
constexpr std::size_t kDecodedFrameResults = 54;

}  // namespace quillomar::client
