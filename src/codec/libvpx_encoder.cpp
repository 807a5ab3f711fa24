#include <fmt/format.h>
#include <vpx/vp8cx.h>
#include <vpx/vpx_encoder.h>

#include <algorithm>

#include "codec/encoder_picture.h"
#include "codec/encoder_threads.h"
#include "codec/frame_timestamps.h"
#include "codec/libvpx_encoder.h"
#include "codec/libvpx_library.h"

namespace quillomar::codec {
namespace {

using namespace codec_error;
using platform::CapturedFrame;

/// 2^4 tile columns are enough for each thread to have its own.
constexpr int kTileColumnsLog2 = 4;
constexpr int kScreenContent = 1;
/// VP8 skips blocks that differ from the previous frame by less than this. Without this setting, blocks next
/// to strong edges stay blurred: the filter of an earlier, coarse frame has changed them, and finer frames
/// don't correct it.
constexpr int kStaticThreshold = 100;
/// VP8's usual speed: the library adapts it to the time that the last frames took.
constexpr int kVp8Speed = 12;
/// VP8's speed while it sharpens a still picture. At higher speeds, the library chooses the filter for a part
/// of the picture only, which can blur edges in the other parts for good.
constexpr int kVp8SharpeningSpeed = -4;
/// Frames are skipped if the library's buffer is filled to less than this percentage.
constexpr unsigned kDropFrames = 25;

/// If the network carries less than about 1 Mbit/s, a still picture is sharpened in bands of rows, and by
/// this many quantizer steps at a time. The library's own rate control takes smaller steps, which need
/// several times as many bytes.
constexpr std::uint32_t kSlowFrameBytes = 12'500;
constexpr int kSharpeningStep = 10;
constexpr std::uint32_t kFirstBandRows = 8;
constexpr std::uint32_t kBandSizeFactor = 3;  // size of a band, as a multiple of max_frame_bytes

void apply(const EncoderSettings& settings, vpx_codec_enc_cfg_t& to) {
    to.rc_target_bitrate = settings.target_bitrate_kbps;
    to.rc_min_quantizer = settings.min_quantizer;
    to.rc_max_quantizer = settings.max_quantizer;
}

std::expected<vpx_codec_enc_cfg_t, CodecError> library_config(vpx_codec_iface_t* interface,
                                                              const EncoderConfig& config) {
    vpx_codec_enc_cfg_t library;
    if (auto status = vpx_codec_enc_config_default(interface, &library, 0)) {
        return fail(EncodeFailed{call_error_message("vpx_codec_enc_config_default", status)});
    }
    // VP8 threads wait for each other in busy loops. If all processors are in use, four threads take ten
    // times as long as one.
    library.g_threads = config.codec == VideoCodec::Vp8 ? 1 : encoder_threads();
    library.g_profile = config.full_chroma ? 1 : 0;
    library.g_w = config.width;
    library.g_h = config.height;
    library.g_timebase = {.num = 1, .den = 1000};
    library.g_error_resilient = 0;
    library.g_lag_in_frames = 0;
    library.rc_dropframe_thresh = kDropFrames;
    library.rc_end_usage = VPX_CBR;
    library.rc_undershoot_pct = 95;
    library.rc_overshoot_pct = 25;
    library.kf_mode = VPX_KF_DISABLED;  // keyframes are created only on request
    library.kf_min_dist = 0;
    library.kf_max_dist = 0;
    apply(config.settings, library);
    return library;
}

/// Limits the frame size. The library expects a percentage of the average frame size.
void limit_frames(vpx_codec_ctx_t* context, const EncoderSettings& settings, std::uint32_t frame_rate) {
    const double usual_bytes = settings.target_bitrate_kbps * 125.0 / frame_rate;
    const auto percent = static_cast<unsigned>(settings.max_frame_bytes * 100 / usual_bytes);
    vpx_codec_control(context, VP8E_SET_MAX_INTRA_BITRATE_PCT, percent);
    vpx_codec_control(context, VP9E_SET_MAX_INTER_BITRATE_PCT, percent);
}

/// Optimizes a new encoder for screen content and speed. Ignores controls that the installed library doesn't
/// support.
void tune(vpx_codec_ctx_t* context, VideoCodec codec) {
    vpx_codec_control(context, VP8E_SET_CPUUSED, codec == VideoCodec::Vp8 ? kVp8Speed : 9);
    if (codec == VideoCodec::Vp9) {
        vpx_codec_control(context, VP9E_SET_TUNE_CONTENT, kScreenContent);
        vpx_codec_control(context, VP9E_SET_TILE_COLUMNS, kTileColumnsLog2);
        vpx_codec_control(context, VP9E_SET_ROW_MT, 1);
    } else {
        vpx_codec_control(context, VP8E_SET_SCREEN_CONTENT_MODE, 1);
        vpx_codec_control(context, VP8E_SET_STATIC_THRESHOLD, kStaticThreshold);
    }
}

class LibvpxEncoder : public VideoEncoder {
 public:
    LibvpxEncoder(const EncoderConfig& config, const vpx_codec_enc_cfg_t& library, VpxContext context)
        : config_(config),
          library_(library),
          context_(std::move(context)),
          picture_(config.width, config.height, config.full_chroma) {}

    Outcome<CodecError> encode(const CapturedFrame& frame) override;
    std::expected<std::optional<EncodedFrame>, CodecError> collect() override {
        return std::exchange(pending_, std::nullopt);
    }
    void request_keyframe() override { keyframe_requested_ = true; }
    bool keyframe_requested() const override { return keyframe_requested_; }
    void request_frame() override { frame_requested_ = true; }
    Outcome<CodecError> set_rate_control(const EncoderSettings& settings) override;
    std::string describe() const override {
        return fmt::format("libvpx {} (software) i444={}", base::enumerator_name(config_.codec),
                           config_.full_chroma);
    }

 private:
    void choose_band();
    Outcome<CodecError> set_quantizers(std::uint32_t min, std::uint32_t max);
    void select_blocks_to_encode();
    void adapt_band(std::size_t bytes);
    int last_quantizer();
    EncodedFrame compressed(std::uint64_t captured_at_us);

    EncoderConfig config_;
    vpx_codec_enc_cfg_t library_;
    VpxContext context_;
    EncoderPicture picture_;
    FrameTimestamps times_{config_.max_frame_rate};
    EncoderSettings settings_ = config_.settings;
    /// The rows of blocks that the next frame encodes
    struct {
        std::uint32_t top = 0;
        std::uint32_t bottom = 0;
        std::uint32_t height = kFirstBandRows;  ///< height of the next band
        std::optional<int> quantizer = {};      ///< std::nullopt: the library chooses it for all rows
    } band_;
    bool sharpening_ = false;  ///< the picture hasn't changed since the last frame
    int shown_quantizer_ = 0;  ///< quantizer of the coarsest part of the picture
    std::vector<std::uint8_t> active_blocks_;
    bool keyframe_requested_ = true;  // the first frame must be a keyframe
    bool frame_requested_ = false;
    std::optional<EncodedFrame> pending_;
};

void LibvpxEncoder::choose_band() {
    UnfinishedBlocks& blocks = picture_.unfinished();
    const bool changed = blocks.take_changes() > 0;
    if (config_.codec == VideoCodec::Vp8 && std::exchange(sharpening_, !changed) == changed) {
        vpx_codec_control(context_.get(), VP8E_SET_CPUUSED, changed ? kVp8Speed : kVp8SharpeningSpeed);
    }
    const bool slow = settings_.max_frame_bytes > 0 && settings_.max_frame_bytes <= kSlowFrameBytes;
    if (changed || keyframe_requested_ || !slow) {
        band_.top = 0;
        band_.bottom = blocks.rows();
        band_.height = kFirstBandRows;
        band_.quantizer.reset();
        return;
    }
    band_.top = band_.quantizer ? blocks.next_unfinished_row(band_.bottom) : blocks.rows();
    if (band_.top == blocks.rows()) {
        shown_quantizer_ = band_.quantizer.value_or(shown_quantizer_);
        const int finest = static_cast<int>(settings_.min_quantizer);
        band_.quantizer = std::max(shown_quantizer_ - kSharpeningStep, finest);
        band_.top = blocks.next_unfinished_row(0);
    }
    band_.bottom = std::min(band_.top + band_.height, blocks.rows());
}

Outcome<CodecError> LibvpxEncoder::set_quantizers(std::uint32_t min, std::uint32_t max) {
    if (library_.rc_min_quantizer == min && library_.rc_max_quantizer == max) return {};
    library_.rc_min_quantizer = min;
    library_.rc_max_quantizer = max;
    if (auto status = vpx_codec_enc_config_set(context_.get(), &library_)) {
        return fail(EncodeFailed{call_error_message("vpx_codec_enc_config_set", status)});
    }
    return {};
}

/// Tells the library which blocks to encode. It copies all others from the previous frame.
void LibvpxEncoder::select_blocks_to_encode() {
    UnfinishedBlocks& blocks = picture_.unfinished();
    const std::size_t begin = std::size_t{band_.top} * blocks.columns();
    const std::size_t end = std::size_t{band_.bottom} * blocks.columns();
    const bool all = blocks.all() && end - begin == blocks.count();
    active_blocks_.assign(blocks.count(), 0);
    std::copy(blocks.map() + begin, blocks.map() + end, active_blocks_.begin() + std::ptrdiff_t(begin));
    vpx_active_map_t map{
        .active_map = all ? nullptr : active_blocks_.data(), .rows = blocks.rows(), .cols = blocks.columns()};
    vpx_codec_control(context_.get(), VP8E_SET_ACTIVEMAP, &map);
}

Outcome<CodecError> LibvpxEncoder::encode(const CapturedFrame& frame) {
    TRY_DO(picture_.take(frame));
    if (keyframe_requested_) picture_.unfinished().open_all();
    if (!std::exchange(frame_requested_, false) && picture_.unfinished().all_finished()) {
        pending_ = EncodedFrame{.data = {}, .captured_at_us = frame.captured_at_us};
        return {};
    }
    choose_band();
    const auto quantizer = static_cast<std::uint32_t>(band_.quantizer.value_or(0));
    TRY_DO(band_.quantizer ? set_quantizers(quantizer, quantizer)
                           : set_quantizers(settings_.min_quantizer, settings_.max_quantizer));
    select_blocks_to_encode();

    vpx_image_t image;
    const auto format = config_.full_chroma ? VPX_IMG_FMT_I444 : VPX_IMG_FMT_I420;
    if (vpx_img_wrap(&image, format, config_.width, config_.height, 1, picture_.planes()) == nullptr) {
        return fail(EncodeFailed{"vpx_img_wrap returned null"});
    }
    const vpx_enc_frame_flags_t flags = keyframe_requested_ ? VPX_EFLAG_FORCE_KF : 0;
    if (auto status = vpx_codec_encode(context_.get(), &image, times_.next(frame), times_.period(), flags,
                                       VPX_DL_REALTIME)) {
        return fail(EncodeFailed{call_error_message("vpx_codec_encode", status)});
    }
    keyframe_requested_ = false;
    EncodedFrame encoded = compressed(frame.captured_at_us);
    if (encoded.data.size() > kMaxCompressedFrame) {
        return fail(ChunkTooLarge{kMaxCompressedFrame, encoded.data.size()});
    }
    if (!encoded.data.empty()) {
        const int quantizer_used = last_quantizer();
        if (!encoded.keyframe) picture_.unfinished().encoded(quantizer_used, band_.top, band_.bottom);
        if (band_.quantizer) {
            adapt_band(encoded.data.size());
        } else {
            shown_quantizer_ = quantizer_used;
        }
    }
    pending_ = std::move(encoded);
    return {};
}

/// Adapts the height of the next band to the size of the last one.
void LibvpxEncoder::adapt_band(std::size_t bytes) {
    const std::uint64_t wanted = std::uint64_t{kBandSizeFactor} * settings_.max_frame_bytes;
    const std::uint64_t height = (band_.bottom - band_.top) * wanted / bytes;
    band_.height = static_cast<std::uint32_t>(std::clamp<std::uint64_t>(height, 1, 2 * band_.height));
}

int LibvpxEncoder::last_quantizer() {
    int quantizer = 0;
    vpx_codec_control(context_.get(), VP8E_GET_LAST_QUANTIZER_64, &quantizer);
    return quantizer;
}

EncodedFrame LibvpxEncoder::compressed(std::uint64_t captured_at_us) {
    EncodedFrame frame{.data = {}, .captured_at_us = captured_at_us};
    vpx_codec_iter_t position = nullptr;
    while (const vpx_codec_cx_pkt_t* packet = vpx_codec_get_cx_data(context_.get(), &position)) {
        if (packet->kind != VPX_CODEC_CX_FRAME_PKT) continue;
        const auto* bytes = static_cast<const std::uint8_t*>(packet->data.frame.buf);
        frame.data.insert(frame.data.end(), bytes, bytes + packet->data.frame.sz);
        frame.keyframe |= (packet->data.frame.flags & VPX_FRAME_IS_KEY) != 0;
    }
    return frame;
}

Outcome<CodecError> LibvpxEncoder::set_rate_control(const EncoderSettings& settings) {
    TRY_DO(codec::check(settings));
    settings_ = settings;
    apply(settings, library_);
    if (auto status = vpx_codec_enc_config_set(context_.get(), &library_)) {
        return fail(EncodeFailed{call_error_message("vpx_codec_enc_config_set", status)});
    }
    limit_frames(context_.get(), settings, config_.max_frame_rate);
    return {};
}

}  // namespace

std::expected<std::unique_ptr<VideoEncoder>, CodecError> create_libvpx_encoder(const EncoderConfig& config) {
    vpx_codec_iface_t* interface = config.codec == VideoCodec::Vp8 ? vpx_codec_vp8_cx() : vpx_codec_vp9_cx();
    TRY(auto library, library_config(interface, config));
    VpxContext context(new vpx_codec_ctx_t{});
    if (auto status = vpx_codec_enc_init(context.get(), interface, &library, 0)) {
        return fail(EncodeFailed{call_error_message("vpx_codec_enc_init_ver", status)});
    }
    tune(context.get(), config.codec);
    return std::make_unique<LibvpxEncoder>(config, library, std::move(context));
}

}  // namespace quillomar::codec
