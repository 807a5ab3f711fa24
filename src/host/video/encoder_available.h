#pragma once

#include <string>

#include "base/result.h"
#include "base/video_codec.h"
#include "codec/video_encoder.h"

namespace quillomar::host {

/// Returns an error with the reason if this host can't encode with the codec.
inline Outcome<std::string> check_encoder_available(VideoCodec codec) {
    if (codec == VideoCodec::Av1) return fail(std::string("no AV1 encoder in this build"));
    if (!codec::encoder_available(codec)) return fail(std::string("no hardware encoder"));
    return {};
}

}  // namespace quillomar::host
