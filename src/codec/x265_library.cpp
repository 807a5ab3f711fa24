#include "codec/x265_library.h"

#include <fmt/format.h>

#include <algorithm>
#include <cstring>

#include "codec/avcodec_library.h"
#include "codec/band_picture.h"
#include "codec/encoder_threads.h"

#ifdef __SANITIZE_ADDRESS__
// libx265 never frees its parameter strings.
extern "C" const char* __lsan_default_suppressions() { return "leak:libx265"; }
#endif

namespace quillomar::codec {
namespace {

using namespace codec_error;

/// The library's own rate control always uses this quantizer. Each frame specifies its difference from it.
constexpr int kMiddleQuantizer = 24;
constexpr int kMaxQuantizer = 51;
/// The library uses one quantizer for each square of this many pixels.
constexpr int kQuantizerSide = 32;

/// Returns nullptr if the encoder isn't available.
const AVCodec* find_library() { return av() ? av().avcodec_find_encoder_by_name("libx265") : nullptr; }

/// Creates keyframes only on request, and encodes each frame without waiting for later ones.
void set_options(AVCodecContext& context, const EncoderConfig& config, bool thorough) {
    context.width = static_cast<int>(config.width);
    context.height = static_cast<int>(config.height);
    context.pix_fmt = AV_PIX_FMT_YUV420P;
    context.color_range = AVCOL_RANGE_MPEG;
    context.colorspace = AVCOL_SPC_SMPTE170M;  // BT.601
    context.color_primaries = AVCOL_PRI_SMPTE170M;
    context.color_trc = AVCOL_TRC_SMPTE170M;
    context.time_base = {.num = 1, .den = 1000};
    context.framerate = {.num = static_cast<int>(config.max_frame_rate), .den = 1};
    context.max_b_frames = 0;
    context.thread_count = 1;  // with more threads, the library would work on several frames at a time
    auto option = [&](const char* name, const std::string& value) {
        av().av_opt_set(context.priv_data, name, value.c_str(), 0);
    };
    option("preset", "superfast");
    option("tune", "zerolatency");
    option("crf", std::to_string(kMiddleQuantizer));
    option("forced-idr", "1");
    // - Scrolling with a wheel moves text by dozens of pixels per frame. Without a large search range, it
    //   would take as many bytes as in a keyframe.
    // - The adaptive quantization is weak, so that letters aren't coarser than the empty paper around them.
    // - SAO is on, because each encoder would leak about 200 KB without it.
    // - Working thoroughly finds the letters of a new page on the old one, which halves the frame's size, but
    //   it can take twice as long. Asymmetric blocks (amp) would take even longer, and save nothing. A
    //   higher rd would halve the frame rate of full-screen video.
    option("x265-params",
           fmt::format("keyint=-1:scenecut=0:qcomp=1:me=umh:aq-mode=1:aq-strength=0.2:"
                       "sao=1:limit-sao=1:info=0:log-level=none:pools={}:{}",
                       std::min(encoder_threads(), H26xLibrary::kMaxSlices),
                       thorough ? "merange=200:rect=1:tu-intra-depth=2:tu-inter-depth=2" : "merange=96"));
}

std::expected<AvContext, CodecError> open_context(const EncoderConfig& config, bool thorough) {
    const AVCodec* library = find_library();
    AvContext context = new_av_context(*library);
    if (!context) return fail(EncodeFailed{"avcodec_alloc_context3 returned null"});
    set_options(*context, config, thorough);
    if (int status = av().avcodec_open2(context.get(), library, nullptr)) {
        return fail(EncodeFailed{call_error_message("avcodec_open2", status)});
    }
    return context;
}

/// Returns nullptr if the decoder isn't available.
AvContext open_decoder() {
    const AVCodec* library = av().avcodec_find_decoder(AV_CODEC_ID_HEVC);
    if (!library) return nullptr;
    AvContext context = new_av_context(*library);
    if (!context) return nullptr;
    context->flags |= AV_CODEC_FLAG_LOW_DELAY;
    return av().avcodec_open2(context.get(), library, nullptr) == 0 ? std::move(context) : nullptr;
}

class X265Library : public H26xLibrary {
 public:
    X265Library(const EncoderConfig& config, AvContext context)
        : config_(config), context_(std::move(context)) {}

    bool needs_keyframe(bool thorough) const override { return thorough != thorough_; }
    std::expected<ByteView, CodecError> compress(const H26xPicture& picture) override;

 private:
    std::expected<AvFrame, CodecError> input(const H26xPicture& picture);
    std::vector<AVRegionOfInterest> regions(const H26xPicture& picture) const;
    Outcome<CodecError> decode();

    const EncoderConfig config_;
    AvContext context_;
    bool thorough_ = false;
    /// Decodes the own stream while the library works thoroughly, in order to sharpen single bands.
    AvContext decoder_;
    AvFrame shown_;  ///< decoded result of the last frame
    BandPicture band_{config_.width, config_.height};
    std::int64_t next_number_ = 0;
    AvPacket packet_;
};

/// Returns the parts of the picture with their quantizers. Where parts overlap, the first one counts.
std::vector<AVRegionOfInterest> X265Library::regions(const H26xPicture& picture) const {
    const auto region = [](int left, int top, int right, int bottom, int quantizer) {
        return AVRegionOfInterest{.self_size = sizeof(AVRegionOfInterest),
                                  .top = top,
                                  .bottom = bottom,
                                  .left = left,
                                  .right = right,
                                  .qoffset = {.num = quantizer - kMiddleQuantizer, .den = kMaxQuantizer}};
    };
    const auto& [quantizer, sharpens, band] = picture.plan;
    const int width = context_->width, height = context_->height;
    if (band.whole()) return {region(0, 0, width, height, quantizer)};
    // One part for each row of squares that has changed.
    std::vector<AVRegionOfInterest> regions;
    const UnfinishedBlocks& changed = picture.changed;
    for (std::uint32_t block = 0; block < changed.count(); ++block) {
        if (changed.map()[block] == 0) continue;
        const auto square_at = [](std::uint32_t index) {
            return static_cast<int>(index * UnfinishedBlocks::kSide) / kQuantizerSide * kQuantizerSide;
        };
        const int x = square_at(block % changed.columns()), y = square_at(block / changed.columns());
        if (regions.empty() || regions.back().top != y)
            regions.push_back(region(x, y, x, y + kQuantizerSide, quantizer));
        regions.back().left = std::min(regions.back().left, x);
        regions.back().right = std::max(regions.back().right, x + kQuantizerSide);
    }
    regions.push_back(region(0, static_cast<int>(band.top * height), width,
                             static_cast<int>(band.bottom * height), quantizer));
    regions.push_back(region(0, 0, width, height, band.quantizer_outside));
    return regions;
}

/// Decodes the last frame. The encoder doesn't provide the result.
Outcome<CodecError> X265Library::decode() {
    shown_.reset(av().av_frame_alloc());
    if (!shown_) return fail(EncodeFailed{"av_frame_alloc returned null"});
    if (int status = av().avcodec_send_packet(decoder_.get(), packet_.get()))
        return fail(EncodeFailed{call_error_message("avcodec_send_packet", status)});
    if (int status = av().avcodec_receive_frame(decoder_.get(), shown_.get()))
        return fail(EncodeFailed{call_error_message("avcodec_receive_frame", status)});
    return {};
}

/// The library reads the planes before compress() returns.
std::expected<AvFrame, CodecError> X265Library::input(const H26xPicture& picture) {
    const std::size_t pixels = std::size_t{1} * context_->width * context_->height;
    AvFrame frame(av().av_frame_alloc());
    if (!frame) return fail(EncodeFailed{"av_frame_alloc returned null"});
    std::uint8_t* planes = picture.planes;
    if (decoder_ && !picture.plan.band.whole()) {
        const AVFrame& shown = *shown_;
        planes = band_.draw(picture, {.planes = {shown.data[0], shown.data[1], shown.data[2]},
                                      .strides = {shown.linesize[0], shown.linesize[1], shown.linesize[2]},
                                      .colour_step = 1});
    }
    frame->buf[0] = av().av_buffer_create(
        planes, pixels * 3 / 2, [](void*, std::uint8_t*) {}, nullptr, AV_BUFFER_FLAG_READONLY);
    const std::vector<AVRegionOfInterest> regions = this->regions(picture);
    const std::size_t bytes = regions.size() * sizeof(AVRegionOfInterest);
    auto* side_data = av().av_frame_new_side_data(frame.get(), AV_FRAME_DATA_REGIONS_OF_INTEREST, bytes);
    if (!frame->buf[0] || !side_data) return fail(EncodeFailed{"av_frame_new_side_data returned null"});
    std::memcpy(side_data->data, regions.data(), bytes);
    frame->format = context_->pix_fmt;
    frame->width = context_->width;
    frame->height = context_->height;
    frame->pts = next_number_++;
    frame->pict_type = picture.keyframe ? AV_PICTURE_TYPE_I : AV_PICTURE_TYPE_NONE;
    frame->data[0] = planes;
    frame->data[1] = frame->data[0] + pixels;
    frame->data[2] = frame->data[1] + pixels / 4;
    frame->linesize[0] = context_->width;
    frame->linesize[1] = frame->linesize[2] = context_->width / 2;
    return frame;
}

std::expected<ByteView, CodecError> X265Library::compress(const H26xPicture& picture) {
    if (picture.thorough != thorough_ && picture.keyframe) {
        TRY(context_, open_context(config_, picture.thorough));
        thorough_ = picture.thorough;
        decoder_ = thorough_ ? open_decoder() : nullptr;
    }
    TRY(const AvFrame input, this->input(picture));
    if (int status = av().avcodec_send_frame(context_.get(), input.get())) {
        return fail(EncodeFailed{call_error_message("avcodec_send_frame", status)});
    }
    packet_.reset(av().av_packet_alloc());
    if (!packet_) return fail(EncodeFailed{"av_packet_alloc returned null"});
    const int status = av().avcodec_receive_packet(context_.get(), packet_.get());
    if (status == AVERROR(EAGAIN)) return fail(EncodeFailed{"encoder produced no output"});
    if (status != 0) return fail(EncodeFailed{call_error_message("avcodec_receive_packet", status)});
    if (decoder_) TRY_DO(decode());
    return ByteView(packet_->data, static_cast<std::size_t>(packet_->size));
}

}  // namespace

bool has_x265() { return find_library() != nullptr; }

OpenedH26xLibrary open_x265(const EncoderConfig& config) {
    TRY(AvContext context, open_context(config, false));
    return std::make_unique<X265Library>(config, std::move(context));
}

}  // namespace quillomar::codec
