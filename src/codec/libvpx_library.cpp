#include "codec/libvpx_library.h"

#include <fmt/format.h>

#include "base/strings.h"

namespace quillomar::codec {
namespace {

constexpr std::string_view kPinMarker = "QUILLOMAR_LIBVPX_PIN=";
constexpr std::size_t kShownPin = 12;

}  // namespace

std::string call_error_message(std::string_view call, vpx_codec_err_t status) {
    return fmt::format("{} returned {}", call, debug_enum_name(status));
}

std::string libvpx_summary() { return libvpx_summary(vpx_codec_version_str(), vpx_codec_build_config()); }

std::string libvpx_summary(std::string_view version, std::string_view build) {
    for (std::string_view option : base::split_whitespace(build)) {
        const std::size_t marker = option.find(kPinMarker);
        if (marker == std::string_view::npos) continue;
        const std::string_view pin = option.substr(marker + kPinMarker.size(), kShownPin);
        return fmt::format("libvpx {} (pinned build {})", version, pin);
    }
    return fmt::format("libvpx {} (not the pinned Quillomar build)", version);
}

}  // namespace quillomar::codec
