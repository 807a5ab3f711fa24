#include "client/video/codec_choice.h"

#include <atomic>
#include <cstdlib>

#include "codec/decoder_report.h"

namespace quillomar::client {
namespace {

std::atomic<std::optional<VideoCodec>> preferred_codec;
std::atomic<std::uint8_t> unusable_codecs = 0;  ///< bit n: codec with the number n

/// Returns VP9 if H.264 can't be decoded, regardless of the user's preference. Otherwise the screen would
/// stay black.
VideoCodec h264_or_vp9(const CodecSituation& situation) {
    return situation.can_decode_h264 && !situation.h264_unusable ? VideoCodec::H264 : VideoCodec::Vp9;
}

VideoCodec h265_or_fallback(const CodecSituation& situation) {
    if (!situation.h265_unusable) return VideoCodec::H265;
    const bool host_supports_h264 = !situation.host || situation.host->has(VideoCodec::H264);
    return host_supports_h264 ? h264_or_vp9(situation) : VideoCodec::Vp9;
}

}  // namespace

std::optional<VideoCodec> codec_preference() { return preferred_codec; }

void set_codec_preference(std::optional<VideoCodec> preference) {
    if (preference == VideoCodec::H265 && !codec::h265_decoder_available()) return;
    preferred_codec = preference;
}

void record_unusable_codec(VideoCodec codec) {
    if (codec != VideoCodec::Vp9) unusable_codecs |= codec_bit(codec);
}

bool codec_id_proved_unusable(VideoCodec codec) { return (unusable_codecs & codec_bit(codec)) != 0; }

VideoCodec choose_codec(const CodecSituation& situation) {
    const bool both_support_h265 =
        situation.can_decode_h265 && situation.host && situation.host->has(VideoCodec::H265);
    const VideoCodec preferred =
        situation.preference.value_or(both_support_h265 ? VideoCodec::H265 : VideoCodec::H264);
    if (preferred == VideoCodec::H265) return h265_or_fallback(situation);
    if (preferred == VideoCodec::H264) return h264_or_vp9(situation);
    return preferred;
}

protocol::VideoOptionsBody resolve_outgoing_video_options(const protocol::VideoOptionsBody& options,
                                                          const VideoState& state) {
    protocol::VideoOptionsBody resolved = options;
    if (std::getenv("QUILLOMAR_FORCE_H264")) {
        resolved.codec = VideoCodec::H264;
        return resolved;
    }
    auto unusable = [&](VideoCodec codec) {
        return codec_id_proved_unusable(codec) || (state.failing_codecs & codec_bit(codec)) != 0;
    };
    resolved.codec = choose_codec({
        .preference = codec_preference(),
        .host = state.host_codecs.get(),
        .h264_unusable = unusable(VideoCodec::H264),
        .h265_unusable = unusable(VideoCodec::H265),
        .can_decode_h264 = codec::h264_decoder_available(),
        .can_decode_h265 = codec::h265_decoder_available(),
    });
    return resolved;
}

}  // namespace quillomar::client
