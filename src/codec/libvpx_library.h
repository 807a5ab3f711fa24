#pragma once

#include <vpx/vpx_codec.h>

#include <memory>
#include <string>
#include <string_view>

/// The parts of libvpx that both the encoder and the decoder use.
namespace quillomar::codec {

/// Returns a message such as `vpx_codec_encode returned VPX_CODEC_MEM_ERROR`.
std::string call_error_message(std::string_view call, vpx_codec_err_t status);

struct DestroyContext {
    void operator()(vpx_codec_ctx_t* context) const {
        vpx_codec_destroy(context);
        delete context;
    }
};
using VpxContext = std::unique_ptr<vpx_codec_ctx_t, DestroyContext>;

/// Returns the library's version and build in one line.
std::string libvpx_summary();
std::string libvpx_summary(std::string_view version, std::string_view build);

}  // namespace quillomar::codec
