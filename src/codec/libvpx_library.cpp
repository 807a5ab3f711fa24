/*
 * Turns libvpx status codes and build information into text for errors and reports. The summary
 * without parameters passes the linked library's own strings to the other overload, which depends
 * on its arguments only and can therefore be tested with any build.
 */
#include "codec/libvpx_library.h"

#include <fmt/format.h>

#include "base/strings.h"

namespace quillomar::codec {
namespace {

constexpr std::string_view kPinMarker = "QUILLOMAR_LIBVPX_PIN=";
constexpr std::size_t kShownPin = 12;

std::string_view error_name(vpx_codec_err_t status) {
    switch (status) {
        case VPX_CODEC_OK: return "VPX_CODEC_OK";
        case VPX_CODEC_ERROR: return "VPX_CODEC_ERROR";
        case VPX_CODEC_MEM_ERROR: return "VPX_CODEC_MEM_ERROR";
        case VPX_CODEC_ABI_MISMATCH: return "VPX_CODEC_ABI_MISMATCH";
        case VPX_CODEC_INCAPABLE: return "VPX_CODEC_INCAPABLE";
        case VPX_CODEC_UNSUP_BITSTREAM: return "VPX_CODEC_UNSUP_BITSTREAM";
        case VPX_CODEC_UNSUP_FEATURE: return "VPX_CODEC_UNSUP_FEATURE";
        case VPX_CODEC_CORRUPT_FRAME: return "VPX_CODEC_CORRUPT_FRAME";
        case VPX_CODEC_INVALID_PARAM: return "VPX_CODEC_INVALID_PARAM";
        case VPX_CODEC_LIST_END: return "VPX_CODEC_LIST_END";
    }
    // Reached only for values outside the enumeration. Without a default case, compilers can warn
    // when an enumerator is missing above.
    return "?";
}

}  // namespace

std::string call_error_message(std::string_view call, vpx_codec_err_t status) {
    return fmt::format("{} returned {}", call, error_name(status));
}

std::string libvpx_summary() { return libvpx_summary(vpx_codec_version_str(), vpx_codec_build_config()); }

std::string libvpx_summary(std::string_view version, std::string_view build) {
    for (std::string_view option : base::split_whitespace(build)) {
        // The marker may stand anywhere in an option, as in "--extra=QUILLOMAR_LIBVPX_PIN=0123".
        // The pin is the text after it, cut to 12 characters; a shorter one is shown whole.
        const std::size_t marker = option.find(kPinMarker);
        if (marker == std::string_view::npos) continue;
        const std::string_view pin = option.substr(marker + kPinMarker.size(), kShownPin);
        return fmt::format("libvpx {} (pinned build {})", version, pin);
    }
    return fmt::format("libvpx {} (not the pinned Quillomar build)", version);
}

}  // namespace quillomar::codec
