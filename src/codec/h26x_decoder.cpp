#include "codec/h26x_decoder.h"

#include <fmt/format.h>

#include <algorithm>

#include "codec/access_units.h"
#include "codec/avcodec_library.h"
#include "codec/decoded_pictures.h"
#include "codec/encoder_threads.h"
#include "codec/h26x_diagnostics.h"
#include "codec/size_fitting.h"

namespace quillomar::codec {
namespace {

using namespace codec_error;

constexpr std::string_view kTooManyRebuilds = " more than 6 VideoToolbox session builds within 10s; refused";

/// Returns nullptr if there is no decoder for the codec.
const AVCodec* find_library(VideoCodec codec) {
    if (!av()) return nullptr;
    switch (codec) {
        case VideoCodec::H264: return av().avcodec_find_decoder(AV_CODEC_ID_H264);
        case VideoCodec::H265: return av().avcodec_find_decoder(AV_CODEC_ID_HEVC);
        case VideoCodec::Vp9:
        case VideoCodec::Vp8:
        case VideoCodec::Av1: break;
    }
    return nullptr;
}

class H26xDecoder : public VideoDecoder {
 public:
    H26xDecoder(VideoCodec codec, std::shared_ptr<DecoderBindBudget> rebuilds)
        : codec_(codec), rebuilds_(std::move(rebuilds)) {}

    std::expected<std::optional<DecodedFrame>, CodecError> decode(ByteView frame) override;

 private:
    Outcome<CodecError> set_up_for(std::span<const ByteView> parameter_sets);
    std::expected<std::optional<DecodedFrame>, CodecError> picture(const AVFrame& frame);

    VideoCodec codec_;
    std::shared_ptr<DecoderBindBudget> rebuilds_;
    H26xDiagnostics diagnostics_;
    AvContext context_;   ///< nullptr until the stream's parameters are known
    bool works_ = false;  ///< has decoded at least one frame since it was created
    std::vector<Bytes> parameter_sets_;
    DecodedPictures pictures_;
};

/// Creates a new decoder if the stream's parameters have changed.
Outcome<CodecError> H26xDecoder::set_up_for(std::span<const ByteView> parameter_sets) {
    if (context_ && std::ranges::equal(parameter_sets, parameter_sets_, std::ranges::equal)) return {};
    // A working stream may change its parameters any number of times, for example whenever the user selects
    // another window.
    if (!std::exchange(works_, false) && !rebuilds_->try_charge_at(base::monotonic_now())) {
        return fail(DecodeFailed{fmt::format("{}{}", kBindRefused, kTooManyRebuilds)});
    }
    const AVCodec* library = find_library(codec_);
    context_ = new_av_context(*library);
    if (!context_) return fail(DecodeFailed{"avcodec_alloc_context3 returned null"});
    context_->flags |= AV_CODEC_FLAG_LOW_DELAY;
    context_->thread_type = FF_THREAD_SLICE;  // threads for whole frames would add a delay of one frame each
    context_->thread_count = static_cast<int>(encoder_threads());
    context_->max_pixels = std::int64_t{kMaxSide} * kMaxSide;
    if (int status = av().avcodec_open2(context_.get(), library, nullptr)) {
        context_.reset();
        return fail(DecodeFailed{call_error_message("avcodec_open2", status)});
    }
    parameter_sets_.clear();
    for (ByteView set : parameter_sets) parameter_sets_.emplace_back(set.begin(), set.end());
    diagnostics_.log(fmt::format("[{} init] OK", base::enumerator_name(codec_)));
    return {};
}

std::expected<std::optional<DecodedFrame>, CodecError> H26xDecoder::decode(ByteView frame) {
    if (frame.empty()) return std::nullopt;
    if (frame.size() > kMaxCompressedFrame) return fail(ChunkTooLarge{kMaxCompressedFrame, frame.size()});
    const AccessUnit unit = AccessUnit::parse(codec_, frame);
    if (!unit.parameter_sets.empty()) TRY_DO(set_up_for(unit.parameter_sets));
    if (!context_) {
        diagnostics_.log("[decode] Ok(None): no session yet (waiting for keyframe parameter sets)");
        return std::nullopt;
    }
    if (unit.slices.empty()) return std::nullopt;

    AvPacket packet(av().av_packet_alloc());
    AvFrame decoded(av().av_frame_alloc());
    if (!packet || !decoded || av().av_new_packet(packet.get(), static_cast<int>(frame.size())) != 0) {
        return fail(DecodeFailed{"av_new_packet returned null"});
    }
    std::ranges::copy(frame, packet->data);
    int status = av().avcodec_send_packet(context_.get(), packet.get());
    if (status != 0) return fail(DecodeFailed{call_error_message("avcodec_send_packet", status)});
    status = av().avcodec_receive_frame(context_.get(), decoded.get());
    if (status == AVERROR(EAGAIN)) return std::nullopt;
    if (status != 0) return fail(DecodeFailed{call_error_message("avcodec_receive_frame", status)});
    auto shown = picture(*decoded);
    if (shown) works_ = true;
    return shown;
}

std::expected<std::optional<DecodedFrame>, CodecError> H26xDecoder::picture(const AVFrame& frame) {
    if (frame.decode_error_flags != 0 || (frame.flags & AV_FRAME_FLAG_CORRUPT) != 0) {
        return fail(DecodeFailed{"the video frame is damaged"});
    }
    const bool full_chroma = frame.format == AV_PIX_FMT_YUV444P || frame.format == AV_PIX_FMT_YUVJ444P;
    if (!full_chroma && frame.format != AV_PIX_FMT_YUV420P && frame.format != AV_PIX_FMT_YUVJ420P) {
        return fail(DecodeFailed{fmt::format("unsupported pixel format {}", frame.format)});
    }
    return pictures_.take({.y = frame.data[0],
                           .u = frame.data[1],
                           .v = frame.data[2],
                           .y_stride = frame.linesize[0],
                           .u_stride = frame.linesize[1],
                           .v_stride = frame.linesize[2],
                           .width = static_cast<std::uint32_t>(frame.width),
                           .height = static_cast<std::uint32_t>(frame.height),
                           .full_chroma = full_chroma});
}

}  // namespace

bool h26x_decoder_available(VideoCodec codec) { return find_library(codec) != nullptr; }

std::unique_ptr<VideoDecoder> create_h26x_decoder(VideoCodec codec,
                                                  std::shared_ptr<DecoderBindBudget> rebuilds) {
    return std::make_unique<H26xDecoder>(codec, std::move(rebuilds));
}

}  // namespace quillomar::codec
