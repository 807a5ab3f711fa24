#include "codec/video_decoder.h"

#include <fmt/format.h>

#include "codec/h26x_decoder.h"
#include "codec/libvpx_decoder.h"

namespace quillomar::codec {

std::expected<std::unique_ptr<VideoDecoder>, CodecError> create_decoder(
    VideoCodec codec, std::shared_ptr<DecoderBindBudget> rebuilds) {
    if (!decoder_available(codec)) {
        return fail(codec_error::DecodeFailed{fmt::format("no {} decoder", debug_enum_name(codec))});
    }
    if (codec == VideoCodec::Vp9 || codec == VideoCodec::Vp8) return create_libvpx_decoder(codec);
    return create_h26x_decoder(codec, std::move(rebuilds));
}

bool decoder_available(VideoCodec codec) {
    return codec == VideoCodec::Vp9 || codec == VideoCodec::Vp8 || h26x_decoder_available(codec);
}

}  // namespace quillomar::codec
