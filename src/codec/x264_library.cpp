#include "codec/x264_library.h"

#include <fmt/format.h>
#include <x264.h>

#include <algorithm>
#include <utility>
#include <vector>

#include "codec/band_picture.h"
#include "codec/encoder_threads.h"

namespace quillomar::codec {
namespace {

using namespace codec_error;

/// Maximum distance in pixels at which a block is searched for in the previous frame. Scrolling with a wheel
/// moves text by dozens of pixels per frame.
constexpr int kSearchRange = 96;
constexpr int kThoroughSearchRange = 200;

struct CloseX264 {
    void operator()(x264_t* encoder) const { x264_encoder_close(encoder); }
};
using X264 = std::unique_ptr<x264_t, CloseX264>;

/// Creates keyframes only on request, and encodes each frame without waiting for later ones.
x264_param_t parameters(const EncoderConfig& config) {
    x264_param_t to;
    x264_param_default_preset(&to, "superfast", "zerolatency");
    to.i_width = static_cast<int>(config.width);
    to.i_height = static_cast<int>(config.height);
    to.i_csp = X264_CSP_I420;
    to.vui.b_fullrange = 0;
    to.vui.i_colmatrix = to.vui.i_colorprim = to.vui.i_transfer = 6;  // BT.601
    to.i_timebase_num = 1;
    to.i_timebase_den = 1000;
    to.i_fps_num = config.max_frame_rate;
    to.i_fps_den = 1;
    to.i_threads = static_cast<int>(std::min(encoder_threads(), H26xLibrary::kMaxSlices));
    to.i_log_level = X264_LOG_NONE;
    to.i_keyint_max = X264_KEYINT_MAX_INFINITE;
    to.i_scenecut_threshold = 0;
    // The quantizer is set per frame, because any other rate control analyses each frame twice. The quantizer
    // here must lie between those of I and B frames, which are 9 and 49 with the largest factors that the
    // library accepts.
    to.rc.i_rc_method = X264_RC_CQP;
    to.rc.i_qp_constant = 29;
    to.rc.f_ip_factor = to.rc.f_pb_factor = 10;
    to.analyse.i_weighted_pred = X264_WEIGHTP_NONE;
    to.analyse.b_mb_info = 1;
    to.analyse.i_me_method = X264_ME_UMH;
    to.analyse.i_me_range = kSearchRange;
    // The deblocking filter permanently blurs window borders. These values disable it up to quantizer 19.
    to.i_deblocking_filter_alphac0 = to.i_deblocking_filter_beta = -2;
    return to;
}

class X264Library : public H26xLibrary {
 public:
    X264Library(const EncoderConfig& config, X264 library)
        : width_(config.width), height_(config.height), library_(std::move(library)) {}

    bool needs_keyframe(bool /*thorough*/) const override { return false; }
    std::expected<ByteView, CodecError> compress(const H26xPicture& picture) override;

 private:
    x264_image_t image(std::uint8_t* planes) const;
    void set_thorough(bool thorough);

    const std::uint32_t width_;
    const std::uint32_t height_;
    X264 library_;
    std::int64_t next_number_ = 0;
    std::vector<std::uint8_t> constant_;  ///< per block: flags for the library
    ShownPicture shown_{};                ///< in the library's memory
    BandPicture band_{width_, height_};
    bool thorough_ = false;
};

/// Enables a larger search, which finds the letters of a new page on the old one, and compares the sizes of
/// the possible results for each block. It saves up to half of the bytes, but takes several times as long.
void X264Library::set_thorough(bool thorough) {
    if (thorough == thorough_) return;
    thorough_ = thorough;
    x264_param_t parameters;
    x264_encoder_parameters(library_.get(), &parameters);
    parameters.analyse.i_me_range = thorough ? kThoroughSearchRange : kSearchRange;
    parameters.analyse.i_subpel_refine = thorough ? 6 : 1;
    parameters.analyse.i_trellis = thorough ? 2 : 0;
    parameters.analyse.inter ^= X264_ANALYSE_PSUB16x16;
    x264_encoder_reconfig(library_.get(), &parameters);
}

x264_image_t X264Library::image(std::uint8_t* planes) const {
    const std::size_t pixels = std::size_t{width_} * height_;
    const int width = static_cast<int>(width_);
    return {.i_csp = X264_CSP_I420,
            .i_plane = 3,
            .i_stride = {width, width / 2, width / 2},
            .plane = {planes, planes + pixels, planes + pixels * 5 / 4}};
}

std::expected<ByteView, CodecError> X264Library::compress(const H26xPicture& picture) {
    x264_picture_t input, output;
    x264_picture_init(&input);
    input.i_type = picture.keyframe ? X264_TYPE_IDR : X264_TYPE_AUTO;
    input.i_qpplus1 = picture.plan.quantizer + 1;
    input.i_pts = next_number_++;
    input.img = image(picture.plan.band.whole() ? picture.planes : band_.draw(picture, shown_));
    // The library skips blocks that are marked as constant if any earlier frame had an equally fine
    // quantizer, even if that frame left them coarse. So they aren't marked while there is something to
    // sharpen.
    if (!picture.keyframe && !picture.plan.sharpens) {
        const std::uint8_t* changed = picture.changed.map();
        constant_.resize(picture.changed.count());
        std::transform(changed, changed + constant_.size(), constant_.begin(),
                       [](std::uint8_t is_changed) { return is_changed != 0 ? 0 : X264_MBINFO_CONSTANT; });
        input.prop.mb_info = constant_.data();
    }
    set_thorough(picture.thorough);
    x264_nal_t* units = nullptr;
    int count = 0;
    const int size = x264_encoder_encode(library_.get(), &units, &count, &input, &output);
    if (size <= 0) return fail(EncodeFailed{fmt::format("x264_encoder_encode returned {}", size)});
    const x264_image_t& decoded = output.img;
    shown_ = {.planes = {decoded.plane[0], decoded.plane[1], decoded.plane[1] + 1},
              .strides = {decoded.i_stride[0], decoded.i_stride[1], decoded.i_stride[1]},
              .colour_step = 2};
    return ByteView(units->p_payload, static_cast<std::size_t>(size));  // the units are contiguous in memory
}

}  // namespace

OpenedH26xLibrary open_x264(const EncoderConfig& config) {
    x264_param_t parameters = codec::parameters(config);
    X264 library(x264_encoder_open(&parameters));
    if (!library) return fail(EncodeFailed{"x264_encoder_open returned null"});
    return std::make_unique<X264Library>(config, std::move(library));
}

}  // namespace quillomar::codec
