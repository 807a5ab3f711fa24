#pragma once

#include "codec/video_decoder.h"

namespace quillomar::codec {

/// For H.264 and H.265, whichever is available.
std::unique_ptr<VideoDecoder> create_h26x_decoder(VideoCodec codec,
                                                  std::shared_ptr<DecoderBindBudget> rebuilds);
bool h26x_decoder_available(VideoCodec codec);

}  // namespace quillomar::codec
