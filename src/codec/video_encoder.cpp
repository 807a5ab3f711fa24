#include "codec/video_encoder.h"

#include <fmt/format.h>

#include "codec/h26x_encoder.h"
#include "codec/libvpx_encoder.h"
#include "codec/size_fitting.h"
#include "codec/x265_library.h"

namespace quillomar::codec {
namespace {

using namespace codec_error;

bool is_libvpx(VideoCodec codec) { return codec == VideoCodec::Vp9 || codec == VideoCodec::Vp8; }

bool can_be_encoded(std::uint32_t side) {
    return side >= kSmallestSide && side <= kLargestSide && side % 2 == 0;
}

}  // namespace

std::expected<std::unique_ptr<VideoEncoder>, CodecError> create_encoder(const EncoderConfig& config) {
    if (!can_be_encoded(config.width) || !can_be_encoded(config.height)) {
        return fail(InvalidDimensions{config.width, config.height});
    }
    TRY_DO(check(config.settings));
    if (config.max_frame_rate == 0) return fail(InvalidConfig{"max_frame_rate must be > 0"});
    if (!encoder_available(config.codec)) {
        return fail(EncodeFailed{fmt::format("no {} encoder", debug_enum_name(config.codec))});
    }
    return is_libvpx(config.codec) ? create_libvpx_encoder(config) : create_h26x_encoder(config);
}

bool encoder_available(VideoCodec codec) {
    return is_libvpx(codec) || codec == VideoCodec::H264 || (codec == VideoCodec::H265 && has_x265());
}

}  // namespace quillomar::codec
