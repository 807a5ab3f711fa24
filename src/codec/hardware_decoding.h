#pragma once

#include <string>

/// What the machine can decode without its processor, and how the rest is decoded: for the options that are
/// asked of a host, and for reports.
namespace quillomar::codec {

bool hardware_h264_decode_supported();
bool hardware_h265_decode_supported();

std::string hardware_decode_status_line();
/// The status line and the software decoder's build.
std::string hardware_decode_probe_report();

}  // namespace quillomar::codec
