#include "codec/avcodec_library.h"

#include <fmt/format.h>

namespace quillomar::codec {

std::string failed_call(std::string_view call, int status) {
    char text[AV_ERROR_MAX_STRING_SIZE] = {};
    av_strerror(status, text, sizeof text);
    return fmt::format("{} returned {} ({})", call, status, text);
}

AvContext new_av_context(const AVCodec& codec) {
    [[maybe_unused]] static const bool silent = (av_log_set_level(AV_LOG_QUIET), true);
    return AvContext(avcodec_alloc_context3(&codec));
}

}  // namespace quillomar::codec
