#include "client/video/video_state.h"

namespace quillomar::client {

protocol::VideoOptionsBody default_video_options() {
    return protocol::VideoOptionsBody::make(protocol::QualityPreset::Best, 1000, 0, VideoCodec::Vp9).value();
}

}  // namespace quillomar::client
