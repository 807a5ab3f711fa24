#pragma once

#include <string>

#include "base/result.h"
#include "codec/video_encoder.h"
#include "protocol/video/video_codec.h"

namespace quillomar::host {

/// The error says why this build can't encode with the codec.
inline Outcome<std::string> check_encoder_available(protocol::VideoCodec codec) {
    if (codec == protocol::VideoCodec::Av1) return fail(std::string("no AV1 encoder in this build"));
    if (!codec::encoder_available(codec::Codec(codec))) return fail(std::string("no hardware encoder"));
    return {};
}

}  // namespace quillomar::host
