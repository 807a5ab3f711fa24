/*
 * Opens libavcodec at run time and resolves its functions by name, once per process, for the error
 * texts and contexts created here.
 */
#include "codec/avcodec_library.h"

#include <dlfcn.h>
#include <fmt/format.h>

namespace quillomar::codec {

// The major version must match the headers, which fix the struct layouts. The function members are
// declared after loaded_, so their lookups already see the handle.
AvLibrary::AvLibrary()
    : loaded_(::dlopen(fmt::format("libavcodec.so.{}", LIBAVCODEC_VERSION_MAJOR).c_str(), RTLD_NOW)) {}

/// Also finds functions of libraries that libavcodec depends on, such as libavutil.
template <typename Function>
Function AvLibrary::find(const char* name) const {
    // With glibc, dlsym would search the whole process if given a null handle.
    return loaded_ ? reinterpret_cast<Function>(::dlsym(loaded_, name)) : nullptr;
}

const AvLibrary& av() {
    static const AvLibrary library;
    return library;
}

std::string call_error_message(std::string_view call, int status) {
    char text[AV_ERROR_MAX_STRING_SIZE] = {};
    av().av_strerror(status, text, sizeof text);
    return fmt::format("{} returned {} ({})", call, status, text);
}

AvContext new_av_context(const AVCodec& codec) {
    [[maybe_unused]] static const bool silent = (av().av_log_set_level(AV_LOG_QUIET), true);
    return AvContext(av().avcodec_alloc_context3(&codec));
}

}  // namespace quillomar::codec
