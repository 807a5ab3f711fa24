#pragma once

#include <string>

#include "base/result.h"
#include "protocol/video/video_codec.h"

namespace quillomar::host {

/// The error says why this build can't encode with the codec.
inline Outcome<std::string> check_encoder_available(protocol::VideoCodec codec) {
    switch (codec) {
        case protocol::VideoCodec::Vp9:
        case protocol::VideoCodec::Vp8: return {};
        case protocol::VideoCodec::H264:
        case protocol::VideoCodec::H265: return fail(std::string("no hardware encoder"));
        case protocol::VideoCodec::Av1: break;
    }
    return fail(std::string("no AV1 encoder in this build"));
}

}  // namespace quillomar::host
