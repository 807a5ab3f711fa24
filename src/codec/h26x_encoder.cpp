#include "codec/h26x_encoder.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include "codec/access_units.h"
#include "codec/encoder_picture.h"
#include "codec/frame_timestamps.h"
#include "codec/h26x_diagnostics.h"
#include "codec/h26x_rate_control.h"
#include "codec/x264_library.h"
#include "codec/x265_library.h"

namespace quillomar::codec {
namespace {

using namespace codec_error;

constexpr std::uint32_t kH264MaxKbps = 28'000;

/// Returns the settings with the codec's own target bitrate. H.264 needs more for the same picture.
EncoderSettings for_codec(VideoCodec codec, EncoderSettings settings) {
    if (codec == VideoCodec::H265) {
        settings.target_bitrate_kbps = std::max(settings.target_bitrate_kbps, settings.full_bitrate_kbps);
        return settings;
    }
    const std::uint64_t raised = std::uint64_t{settings.target_bitrate_kbps} * 160 / 100;
    settings.target_bitrate_kbps = static_cast<std::uint32_t>(std::min<std::uint64_t>(raised, kH264MaxKbps));
    return settings;
}

class H26xEncoder : public VideoEncoder {
 public:
    H26xEncoder(const EncoderConfig& config, std::unique_ptr<H26xLibrary> library)
        : config_(config),
          library_(std::move(library)),
          picture_(config.width, config.height, false),
          rate_(picture_.unfinished().count(), for_codec(config.codec, config.settings)) {}

    Outcome<CodecError> encode(const platform::CapturedFrame& frame) override;
    std::expected<std::optional<EncodedFrame>, CodecError> collect() override {
        return std::exchange(pending_, std::nullopt);
    }
    void request_keyframe() override { keyframe_requested_ = true; }
    bool keyframe_requested() const override { return keyframe_requested_; }
    void request_frame() override { frame_requested_ = true; }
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
    EncodedFrame framed(ByteView compressed, std::uint64_t captured_at_us);

    EncoderConfig config_;
    std::unique_ptr<H26xLibrary> library_;
    EncoderPicture picture_;
    H26xRateControl rate_;
    FrameTimestamps times_{config_.max_frame_rate};
    Bytes parameter_sets_;            ///< including start codes
    bool keyframe_requested_ = true;  // the first frame must be a keyframe
    bool frame_requested_ = false;
    std::optional<EncodedFrame> pending_;
};

Outcome<CodecError> H26xEncoder::encode(const platform::CapturedFrame& frame) {
    using Need = H26xRateControl::Need;
    TRY_DO(picture_.take(frame));
    UnfinishedBlocks& blocks = picture_.unfinished();
    const bool frame_requested = std::exchange(frame_requested_, false);
    const std::size_t changed_blocks = blocks.take_changes();
    keyframe_requested_ |=
        library_->needs_keyframe(rate_.thorough()) && rate_.can_afford_keyframe(changed_blocks);
    const Need need = keyframe_requested_ ? Need::Keyframe : frame_requested ? Need::Frame : Need::Optional;
    auto plan = rate_.plan(times_.next(frame), changed_blocks, need);
    if (!plan) {
        pending_ = EncodedFrame{.data = {}, .captured_at_us = frame.captured_at_us};
        return {};
    }
    const auto compress = [&] {
        return library_->compress({picture_.planes(), blocks, *plan, keyframe_requested_, rate_.thorough()});
    };
    TRY(ByteView compressed, compress());
    if (const auto again = rate_.plan_again(*plan, compressed.size())) {
        plan = again;
        TRY(compressed, compress());
        // The H.264 library alternates between two values of idr_pic_id, and consecutive keyframes must
        // differ in it. That takes an odd number of attempts. The first keyframe has no predecessor, and a
        // third attempt would only delay the start of the session.
        const bool is_first = parameter_sets_.empty();
        if (config_.codec == VideoCodec::H264 && !is_first) {
            plan = rate_.plan_again(*plan, compressed.size()).value_or(*plan);
            TRY(compressed, compress());
        }
    }
    keyframe_requested_ = false;
    blocks.close_all();
    EncodedFrame encoded = framed(compressed, frame.captured_at_us);
    rate_.encoded(*plan, encoded.data.size());
    if (encoded.data.size() > kMaxCompressedFrame) {
        return fail(ChunkTooLarge{kMaxCompressedFrame, encoded.data.size()});
    }
    pending_ = std::move(encoded);
    return {};
}

/// Adds the stream's parameter sets to every frame, so that a decoder can be set up at any of them.
EncodedFrame H26xEncoder::framed(ByteView compressed, std::uint64_t captured_at_us) {
    const AccessUnit unit = AccessUnit::parse(config_.codec, compressed);
    if (!unit.parameter_sets.empty()) {
        parameter_sets_.clear();
        for (ByteView set : unit.parameter_sets) append_nal_unit(parameter_sets_, set);
    }
    EncodedFrame frame{.data = parameter_sets_, .captured_at_us = captured_at_us, .keyframe = unit.keyframe};
    frame.data.reserve(parameter_sets_.size() + compressed.size() + 4 * unit.slices.size());
    for (ByteView slice : unit.slices) append_nal_unit(frame.data, slice);
    return frame;
}

}  // namespace

std::expected<std::unique_ptr<VideoEncoder>, CodecError> create_h26x_encoder(const EncoderConfig& config) {
    const bool h264 = config.codec == VideoCodec::H264;
    TRY(auto library, h264 ? open_x264(config) : open_x265(config));
    H26xDiagnostics().log(fmt::format("[{} enc] session {}x{} br={}k fps={} hardware=false",
                                      h264 ? "H264" : "Hevc", config.width, config.height,
                                      config.settings.target_bitrate_kbps, config.max_frame_rate));
    return std::make_unique<H26xEncoder>(config, std::move(library));
}

}  // namespace quillomar::codec
