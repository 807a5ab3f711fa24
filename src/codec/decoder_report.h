#pragma once

#include <string>
#include <string_view>

/// Reports which H.264 and H.265 decoders are available, for the choice of a codec and for diagnostics. They
/// run in software. The names and strings say "hardware" only for compatibility.
namespace quillomar::codec {

bool h264_decoder_available();
bool h265_decoder_available();

/// Returns a line such as `VideoToolbox · H.265 ok · H.264 ok`.
std::string hardware_decode_status_line();
/// Returns the status line, followed by the version of libvpx.
std::string hardware_decode_probe_report();

/// Always returns the message that this check exists only on Windows.
std::string_view media_foundation_encode_probe();

}  // namespace quillomar::codec
