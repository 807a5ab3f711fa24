#pragma once

#include <cstdint>

#include "client/video/video_state.h"

/// Which video codec the client asks its host for.
namespace quillomar::client {

/// The codec that is preferred for all sessions of this process; nothing: whichever suits. H.265 is taken
/// only where hardware decodes it.
void set_codec_preference(std::optional<VideoCodec> preference);
std::optional<VideoCodec> codec_preference();

/// A codec that gave no picture is not chosen again until the process ends. VP9 always stays.
void record_unusable_codec(VideoCodec codec);
bool codec_id_proved_unusable(VideoCodec codec);

struct CodecSituation {
    std::optional<VideoCodec> preference = {};        ///< nothing: whichever suits
    std::optional<protocol::CodecCapabilities> host;  ///< nothing while the host hasn't said
    bool h264_unusable = false;
    bool h265_unusable = false;
    bool hardware_h264 = false;
    bool hardware_h265 = false;
};
VideoCodec choose_codec(const CodecSituation& situation);

/// The options with the codec that suits this client, the host and what the session has seen.
protocol::VideoOptionsBody resolve_outgoing_video_options(const protocol::VideoOptionsBody& options,
                                                          const VideoState& state);

}  // namespace quillomar::client
