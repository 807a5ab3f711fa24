#pragma once

#include <cstdint>

#include "client/video/video_state.h"

/// Chooses the video codec that the client requests from the host.
namespace quillomar::client {

/// Sets the preferred codec for all sessions of this process. std::nullopt means no preference. Ignores H.265
/// if this computer can't decode it.
void set_codec_preference(std::optional<VideoCodec> preference);
std::optional<VideoCodec> codec_preference();

/// Excludes a codec that has produced no video frames until the process ends. VP9 can't be excluded.
void record_unusable_codec(VideoCodec codec);
bool codec_id_proved_unusable(VideoCodec codec);

/// The data for choosing a codec. `can_decode_h264` and `can_decode_h265` are true if this computer can
/// decode the codec, in software.
struct CodecSituation {
    std::optional<VideoCodec> preference = {};        ///< std::nullopt: no preference
    std::optional<protocol::CodecCapabilities> host;  ///< std::nullopt until the host has reported its codecs
    bool h264_unusable = false;
    bool h265_unusable = false;
    bool can_decode_h264 = false;
    bool can_decode_h265 = false;
};
VideoCodec choose_codec(const CodecSituation& situation);

/// Returns the options with the codec that suits this client, the host and the experience of this session.
protocol::VideoOptionsBody resolve_outgoing_video_options(const protocol::VideoOptionsBody& options,
                                                          const VideoState& state);

}  // namespace quillomar::client
