#include "codec/video_encoder.h"

#include <fmt/format.h>

#include "codec/h26x_encoder.h"
#include "codec/libvpx_encoder.h"
#include "codec/size_fitting.h"
#include "codec/x265_library.h"

namespace quillomar::codec {
namespace {

using namespace codec_error;

bool can_be_encoded(std::uint32_t side) { return side >= kMinSide && side <= kMaxSide && side % 2 == 0; }

}  // namespace

std::expected<std::unique_ptr<VideoEncoder>, CodecError> create_encoder(const EncoderConfig& config) {
    if (!can_be_encoded(config.width) || !can_be_encoded(config.height)) {
        return fail(InvalidDimensions{config.width, config.height});
    }
    TRY_DO(check(config.settings));
    if (config.max_frame_rate == 0) return fail(InvalidConfig{"max_frame_rate must be > 0"});
    if (encoder_available(config.codec)) {
        switch (config.codec) {
            case VideoCodec::Vp9:
            case VideoCodec::Vp8: return create_libvpx_encoder(config);
            case VideoCodec::H264:
            case VideoCodec::H265: return create_h26x_encoder(config);
            case VideoCodec::Av1: break;
        }
    }
    return fail(EncodeFailed{fmt::format("no {} encoder", base::enumerator_name(config.codec))});
}

bool encoder_available(VideoCodec codec) {
    switch (codec) {
        case VideoCodec::Vp9:
        case VideoCodec::Vp8:
        case VideoCodec::H264: return true;
        case VideoCodec::H265: return has_x265();
        case VideoCodec::Av1: return false;
    }
    return false;
}

}  // namespace quillomar::codec
