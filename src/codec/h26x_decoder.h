#pragma once

#include "codec/video_decoder.h"

namespace quillomar::codec {

/// Creates a decoder for H.264 or H.265. Returns nullptr if it isn't available.
std::unique_ptr<VideoDecoder> create_h26x_decoder(VideoCodec codec,
                                                  std::shared_ptr<DecoderBindBudget> rebuilds);
bool h26x_decoder_available(VideoCodec codec);

}  // namespace quillomar::codec
