#include "codec/h26x_encoder.h"

#include <fmt/format.h>

#include <algorithm>
#include <span>
#include <utility>

#include "codec/access_units.h"
#include "codec/avcodec_library.h"
#include "codec/encoder_picture.h"
#include "codec/encoder_threads.h"
#include "codec/frame_times.h"
#include "codec/h26x_diagnostics.h"
#include "codec/h26x_rate_control.h"

#ifdef __SANITIZE_ADDRESS__
// libx265 never frees the texts of its parameters.
extern "C" const char* __lsan_default_suppressions() { return "leak:libx265"; }
#endif

namespace quillomar::codec {
namespace {

using namespace codec_error;

/// The library's own rate control stands still at this quantizer; each frame says how far it is to go from
/// it.
constexpr int kMiddleQuantizer = 24;
constexpr int kLargestQuantizer = 51;
/// Each thread gets a slice of the picture, and slices know nothing of each other.
constexpr std::uint32_t kMostSlices = 4;
constexpr std::uint32_t kH264MostKbps = 28'000;

/// Null where there is none.
const AVCodec* find_library(Codec codec) {
    if (!av()) return nullptr;
    switch (codec) {
        case Codec::H264: return av().avcodec_find_encoder_by_name("libx264");
        case Codec::H265: return av().avcodec_find_encoder_by_name("libx265");
        default: return nullptr;
    }
}

/// H.264 needs more for the same picture.
EncoderSettings for_codec(Codec codec, EncoderSettings settings) {
    if (codec != Codec::H264) return settings;
    const std::uint64_t raised = std::uint64_t{settings.target_bitrate_kbps} * 160 / 100;
    settings.target_bitrate_kbps = static_cast<std::uint32_t>(std::min<std::uint64_t>(raised, kH264MostKbps));
    return settings;
}

/// Text that a wheel scrolls moves by dozens of pixels from picture to picture: what isn't found again takes
/// as much as in a keyframe. And letters are to be no coarser than the empty paper around them.
constexpr const char* kForScreens = "me=umh:merange=96:aq-mode=1:aq-strength=0.2";

/// One frame out for each one in, at once: no frame looks ahead, and keyframes come only when asked for.
void set_options(AVCodecContext& context, const EncoderConfig& config) {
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
    const std::uint32_t threads = std::min(encoder_threads(), kMostSlices);
    auto option = [&](const char* name, const std::string& value) {
        av().av_opt_set(context.priv_data, name, value.c_str(), 0);
    };
    option("preset", "superfast");
    option("tune", "zerolatency");
    option("crf", std::to_string(kMiddleQuantizer));
    option("forced-idr", "1");
    if (config.codec == Codec::H264) {
        context.thread_count = static_cast<int>(threads);
        option("x264-params", fmt::format("keyint=infinite:scenecut=0:qcomp=1:{}", kForScreens));
    } else {
        context.thread_count = 1;  // more would work on several frames at a time
        // Without SAO each encoder would leave some 200 KB behind.
        option("x265-params",
               fmt::format("keyint=-1:scenecut=0:qcomp=1:{}:sao=1:limit-sao=1:info=0:log-level=none:pools={}",
                           kForScreens, threads));
    }
}

class H26xEncoder : public VideoEncoder {
 public:
    H26xEncoder(const EncoderConfig& config, AvContext context)
        : config_(config),
          context_(std::move(context)),
          picture_(config.width, config.height, false),
          rate_(picture_.unfinished().count(), for_codec(config.codec, config.settings)) {}

    Outcome<CodecError> encode(const platform::CapturedFrame& frame) override;
    std::expected<std::optional<EncodedFrame>, CodecError> collect() override {
        return std::exchange(pending_, std::nullopt);
    }
    void request_keyframe() override { keyframe_wanted_ = true; }
    bool keyframe_requested() const override { return keyframe_wanted_; }
    void request_frame() override { frame_wanted_ = true; }
    Outcome<CodecError> set_rate_control(const EncoderSettings& settings) override {
        TRY_DO(check(settings));
        rate_.set(for_codec(config_.codec, settings));
        return {};
    }
    std::string describe() const override {
        return fmt::format("VideoToolbox {}x{} hardware=false (session property)", config_.width,
                           config_.height);
    }

 private:
    std::expected<AvFrame, CodecError> input(int quantizer);
    std::expected<AvPacket, CodecError> compress(const AVFrame& input);
    EncodedFrame framed(ByteView packet, std::uint64_t captured_at_us);

    EncoderConfig config_;
    AvContext context_;
    EncoderPicture picture_;
    H26xRateControl rate_;
    FrameTimes times_{config_.max_frame_rate};
    std::int64_t next_number_ = 0;
    Bytes parameter_sets_;         ///< with their start codes
    bool keyframe_wanted_ = true;  // the first frame is one
    bool frame_wanted_ = false;
    std::optional<EncodedFrame> pending_;
};

Outcome<CodecError> H26xEncoder::encode(const platform::CapturedFrame& frame) {
    using Need = H26xRateControl::Need;
    TRY_DO(picture_.take(frame));
    const bool frame_wanted = std::exchange(frame_wanted_, false);
    const Need need = keyframe_wanted_ ? Need::Keyframe : frame_wanted ? Need::Frame : Need::Optional;
    const auto quantizer = rate_.plan(times_.next(frame), picture_.unfinished().take_changes(), need);
    if (!quantizer) {
        pending_ = EncodedFrame{.data = {}, .captured_at_us = frame.captured_at_us};
        return {};
    }
    TRY(const AvFrame input, this->input(*quantizer));
    TRY(const AvPacket packet, compress(*input));
    keyframe_wanted_ = false;
    EncodedFrame encoded =
        framed({packet->data, static_cast<std::size_t>(packet->size)}, frame.captured_at_us);
    rate_.encoded(*quantizer, encoded.data.size());
    if (encoded.data.size() > kMaxCompressedFrame) {
        return fail(ChunkTooLarge{kMaxCompressedFrame, encoded.data.size()});
    }
    pending_ = std::move(encoded);
    return {};
}

/// The picture as it is now. The library reads it before compress() returns.
std::expected<AvFrame, CodecError> H26xEncoder::input(int quantizer) {
    const std::size_t pixels = std::size_t{config_.width} * config_.height;
    AvFrame frame(av().av_frame_alloc());
    if (!frame) return fail(EncodeFailed{"av_frame_alloc returned null"});
    frame->buf[0] = av().av_buffer_create(
        picture_.planes(), pixels * 3 / 2, [](void*, std::uint8_t*) {}, nullptr, AV_BUFFER_FLAG_READONLY);
    const H26xRateControl::Band& band = rate_.band();
    auto* regions = av().av_frame_new_side_data(frame.get(), AV_FRAME_DATA_REGIONS_OF_INTEREST,
                                                2 * sizeof(AVRegionOfInterest));
    if (!frame->buf[0] || !regions) return fail(EncodeFailed{"av_frame_new_side_data returned null"});
    frame->format = context_->pix_fmt;
    frame->width = context_->width;
    frame->height = context_->height;
    frame->pts = next_number_++;
    frame->pict_type = keyframe_wanted_ ? AV_PICTURE_TYPE_I : AV_PICTURE_TYPE_NONE;
    frame->data[0] = picture_.planes();
    frame->data[1] = frame->data[0] + pixels;
    frame->data[2] = frame->data[1] + pixels / 4;
    frame->linesize[0] = context_->width;
    frame->linesize[1] = frame->linesize[2] = context_->width / 2;
    const auto region = [&](double top, double bottom, int of_quantizer) {
        return AVRegionOfInterest{
            .self_size = sizeof(AVRegionOfInterest),
            .top = static_cast<int>(top * context_->height),
            .bottom = static_cast<int>(bottom * context_->height),
            .left = 0,
            .right = context_->width,
            .qoffset = {.num = of_quantizer - kMiddleQuantizer, .den = kLargestQuantizer}};
    };
    auto* all = reinterpret_cast<AVRegionOfInterest*>(regions->data);  // the first that fits holds
    all[0] = region(band.top, band.bottom, quantizer);
    all[1] = region(0, 1, band.whole() ? quantizer : band.quantizer_outside);
    return frame;
}

std::expected<AvPacket, CodecError> H26xEncoder::compress(const AVFrame& input) {
    if (int status = av().avcodec_send_frame(context_.get(), &input)) {
        return fail(EncodeFailed{failed_call("avcodec_send_frame", status)});
    }
    AvPacket packet(av().av_packet_alloc());
    if (!packet) return fail(EncodeFailed{"av_packet_alloc returned null"});
    const int status = av().avcodec_receive_packet(context_.get(), packet.get());
    if (status == AVERROR(EAGAIN)) return fail(EncodeFailed{"encoder produced no output"});
    if (status != 0) return fail(EncodeFailed{failed_call("avcodec_receive_packet", status)});
    return packet;
}

/// Every frame starts with the stream's parameter sets, so that a decoder can be set up at any of them.
EncodedFrame H26xEncoder::framed(ByteView packet, std::uint64_t captured_at_us) {
    const AccessUnit unit = AccessUnit::parse(config_.codec, packet);
    if (!unit.parameter_sets.empty()) {
        parameter_sets_.clear();
        for (ByteView set : unit.parameter_sets) append_nal_unit(parameter_sets_, set);
    }
    EncodedFrame frame{.data = parameter_sets_, .captured_at_us = captured_at_us, .keyframe = unit.keyframe};
    frame.data.reserve(parameter_sets_.size() + packet.size() + 4 * unit.slices.size());
    for (ByteView slice : unit.slices) append_nal_unit(frame.data, slice);
    return frame;
}

}  // namespace

bool h26x_encoder_available(Codec codec) { return find_library(codec) != nullptr; }

std::expected<std::unique_ptr<VideoEncoder>, CodecError> create_h26x_encoder(const EncoderConfig& config) {
    const AVCodec* library = find_library(config.codec);
    AvContext context = new_av_context(*library);
    if (!context) return fail(EncodeFailed{"avcodec_alloc_context3 returned null"});
    set_options(*context, config);
    if (int status = av().avcodec_open2(context.get(), library, nullptr)) {
        return fail(EncodeFailed{failed_call("avcodec_open2", status)});
    }
    H26xDiagnostics().line(fmt::format(
        "[{} enc] session {}x{} br={}k fps={} hardware=false", config.codec == Codec::H264 ? "H264" : "Hevc",
        config.width, config.height, config.settings.target_bitrate_kbps, config.max_frame_rate));
    return std::make_unique<H26xEncoder>(config, std::move(context));
}

}  // namespace quillomar::codec
