#pragma once

#include <string>

#include "base/result.h"
#include "protocol/video_codec.h"

namespace quillomar::host {

/// The error says why this build can't encode with the codec.
inline Outcome<std::string> check_encoder_available(protocol::VideoCodec codec) {
    if (codec == protocol::VideoCodec::Av1) return fail(std::string("no AV1 encoder in this build"));
    return {};
}

}  // namespace quillomar::host
