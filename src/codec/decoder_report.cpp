#include "codec/decoder_report.h"

#include <fmt/format.h>

#include "codec/libvpx_library.h"
#include "codec/video_decoder.h"

namespace quillomar::codec {
namespace {

const char* availability(bool supported) { return supported ? "ok" : "UNAVAILABLE"; }

}  // namespace

bool h264_decoder_available() { return decoder_available(VideoCodec::H264); }
bool h265_decoder_available() { return decoder_available(VideoCodec::H265); }

std::string hardware_decode_status_line() {
    return fmt::format("VideoToolbox · H.265 {} · H.264 {}", availability(h265_decoder_available()),
                       availability(h264_decoder_available()));
}

std::string hardware_decode_probe_report() {
    return fmt::format("{} · {}", hardware_decode_status_line(), libvpx_summary());
}

std::string_view media_foundation_encode_probe() {
    return "the Media Foundation encode probe is Windows-only";
}

}  // namespace quillomar::codec
