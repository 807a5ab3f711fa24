/*
 * Puts the results of the decoder queries into short lines of text. The probe report extends the
 * status line, so both agree on the wording.
 */
#include "codec/hardware_decoding.h"

#include <fmt/format.h>

#include "codec/libvpx_library.h"
#include "codec/video_decoder.h"

namespace quillomar::codec {
namespace {

const char* availability(bool supported) { return supported ? "ok" : "UNAVAILABLE"; }

}  // namespace

bool hardware_h264_decode_supported() { return decoder_available(VideoCodec::H264); }
bool hardware_h265_decode_supported() { return decoder_available(VideoCodec::H265); }

std::string hardware_decode_status_line() {
    return fmt::format("VideoToolbox · H.265 {} · H.264 {}", availability(hardware_h265_decode_supported()),
                       availability(hardware_h264_decode_supported()));
}

std::string hardware_decode_probe_report() {
    return fmt::format("{} · {}", hardware_decode_status_line(), libvpx_summary());
}

std::string_view media_foundation_encode_probe() {
    return "the Media Foundation encode probe is Windows-only";
}

}  // namespace quillomar::codec
