#include "codec/video_decoder.h"

#include <fmt/format.h>

#include "codec/h26x_decoder.h"
#include "codec/libvpx_decoder.h"

namespace quillomar::codec {

std::expected<std::unique_ptr<VideoDecoder>, CodecError> create_decoder(
    VideoCodec codec, std::shared_ptr<DecoderBindBudget> rebuilds) {
    if (decoder_available(codec)) {
        switch (codec) {
            case VideoCodec::Vp9:
            case VideoCodec::Vp8: return create_libvpx_decoder(codec);
            case VideoCodec::H264:
            case VideoCodec::H265: return create_h26x_decoder(codec, std::move(rebuilds));
            case VideoCodec::Av1: break;
        }
    }
    return fail(codec_error::DecodeFailed{fmt::format("no {} decoder", base::enumerator_name(codec))});
}

bool decoder_available(VideoCodec codec) {
    switch (codec) {
        case VideoCodec::Vp9:
        case VideoCodec::Vp8: return true;
        case VideoCodec::H264:
        case VideoCodec::H265: return h26x_decoder_available(codec);
        case VideoCodec::Av1: return false;
    }
    return false;
}

}  // namespace quillomar::codec
