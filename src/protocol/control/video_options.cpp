#include "protocol/control/video_options.h"

#include <fmt/format.h>

#include "base/result.h"

namespace quillomar::protocol {
namespace {

using protocol_error::ControlVideoOptions;

constexpr std::uint8_t kVersion = 1;
constexpr std::size_t kLen = 10;

Outcome<ProtocolError> check_flags(std::uint8_t flags) {
    if (flags > (VideoOptionsBody::kKeyframe | VideoOptionsBody::kFullChroma)) {
        return fail(ControlVideoOptions{fmt::format("unknown video-options flags: {:#04x}", flags)});
    }
    return {};
}

}  // namespace

std::expected<VideoOptionsBody, ProtocolError> VideoOptionsBody::make(QualityPreset preset,
                                                                      std::uint16_t ratio_milli,
                                                                      std::uint16_t max_long_edge,
                                                                      VideoCodec codec) {
    if (ratio_milli < 100 || ratio_milli > 2000) {
        return fail(ControlVideoOptions{fmt::format("custom ratio milli out of range: {}", ratio_milli)});
    }
    if (max_long_edge != 0 && (max_long_edge < 360 || max_long_edge > 7680)) {
        return fail(ControlVideoOptions{fmt::format("max long edge out of range: {}", max_long_edge)});
    }
    VideoOptionsBody body;
    body.preset = preset;
    body.codec = codec;
    body.max_long_edge = max_long_edge;
    body.ratio_milli = ratio_milli;
    return body;
}

std::expected<VideoOptionsBody, ProtocolError> VideoOptionsBody::with_flags(std::uint8_t new_flags) const {
    TRY_DO(check_flags(new_flags));
    VideoOptionsBody body = *this;
    body.flags = new_flags;
    return body;
}

std::expected<VideoOptionsBody, ProtocolError> VideoOptionsBody::decode(ByteView payload) {
    if (payload.size() != kLen) {
        return fail(
            ControlVideoOptions{fmt::format("invalid video-options body length: {}", payload.size())});
    }
    base::ByteReader reader(payload);
    if (std::uint8_t version = reader.u8(); version != kVersion) {
        return fail(ControlVideoOptions{fmt::format("unsupported video-options version: {}", version)});
    }
    std::uint8_t flags = reader.u8();
    TRY_DO(check_flags(flags));
    const std::uint8_t preset_number = reader.u8();
    const auto preset = base::enumerator<QualityPreset>(preset_number);
    if (!preset) return fail(ControlVideoOptions{fmt::format("invalid quality preset: {}", preset_number)});
    const std::uint8_t codec_number = reader.u8();
    const auto codec = base::enumerator<VideoCodec>(codec_number);
    if (!codec) return fail(ControlVideoOptions{fmt::format("invalid video codec: {}", codec_number)});
    std::uint16_t max_long_edge = reader.u16();
    std::uint16_t ratio_milli = reader.u16();
    TRY(VideoOptionsBody body, make(*preset, ratio_milli, max_long_edge, *codec));
    body.flags = flags;
    body.max_fps_milli = reader.u16();
    return body;
}

Bytes VideoOptionsBody::encode() const {
    Bytes out;
    out.reserve(kLen);
    base::ByteWriter(out)
        .u8(kVersion)
        .u8(flags)
        .u8(static_cast<std::uint8_t>(preset))
        .u8(static_cast<std::uint8_t>(codec))
        .u16(max_long_edge)
        .u16(ratio_milli)
        .u16(max_fps_milli);
    return out;
}

}  // namespace quillomar::protocol
