#pragma once

#include <string>
#include <string_view>

/// Which codecs the machine's own decoders and encoders take, and what does the rest: for the options that
/// are asked of a host, and for reports.
namespace quillomar::codec {

bool hardware_h264_decode_supported();
bool hardware_h265_decode_supported();

std::string hardware_decode_status_line();
/// The status line and the software decoder's build.
std::string hardware_decode_probe_report();

/// What reports say of hardware encoders on Windows, the same of H.264 and of H.265.
std::string_view media_foundation_encode_probe();

}  // namespace quillomar::codec
