#include "codec_cpu_time.h"

#include <dlfcn.h>
#include <unistd.h>
#include <vpx/vpx_decoder.h>
#include <vpx/vpx_encoder.h>
#include <x264.h>

#include <atomic>
#include <string_view>

#include "codec/avcodec_library.h"
#include "program.h"

// The linker redirects the program's calls of these library functions to this file (--wrap).
namespace quillomar::e2e {
namespace {

std::atomic<Duration> encoding{Duration::zero()}, decoding{Duration::zero()};

class Stopwatch {
 public:
    explicit Stopwatch(std::atomic<Duration>& total) : total_(total) {}
    ~Stopwatch() { total_ = total_.load() + processor_time(::getpid()) - start_; }
    Stopwatch(const Stopwatch&) = delete;
    Stopwatch& operator=(const Stopwatch&) = delete;

 private:
    std::atomic<Duration>& total_;
    const Duration start_ = processor_time(::getpid());
};

/// Replaces a function of libavcodec.
template <std::atomic<Duration>& total, typename Frame>
struct Timed {
    using Function = int (*)(AVCodecContext*, Frame*);
    static inline Function real;
    static int call(AVCodecContext* context, Frame* frame) {
        const Stopwatch stopwatch(total);
        return real(context, frame);
    }
    static void* in_place_of(void* found) {
        real = reinterpret_cast<Function>(found);
        return reinterpret_cast<void*>(call);
    }
};

}  // namespace

CodecTime codec_time() { return {encoding, decoding}; }

}  // namespace quillomar::e2e

extern "C" {

decltype(vpx_codec_encode) __real_vpx_codec_encode;
decltype(vpx_codec_decode) __real_vpx_codec_decode;
decltype(x264_encoder_encode) __real_x264_encoder_encode;
decltype(dlsym) __real_dlsym;

using quillomar::e2e::decoding, quillomar::e2e::encoding, quillomar::e2e::Stopwatch, quillomar::e2e::Timed;

vpx_codec_err_t __wrap_vpx_codec_encode(vpx_codec_ctx_t* context, const vpx_image_t* image,
                                        vpx_codec_pts_t at, unsigned long duration,
                                        vpx_enc_frame_flags_t flags, unsigned long deadline) {
    const Stopwatch stopwatch(encoding);
    return __real_vpx_codec_encode(context, image, at, duration, flags, deadline);
}
vpx_codec_err_t __wrap_vpx_codec_decode(vpx_codec_ctx_t* context, const std::uint8_t* data, unsigned size,
                                        void* user, long deadline) {
    const Stopwatch stopwatch(decoding);
    return __real_vpx_codec_decode(context, data, size, user, deadline);
}
int __wrap_x264_encoder_encode(x264_t* encoder, x264_nal_t** units, int* count, x264_picture_t* input,
                               x264_picture_t* output) {
    const Stopwatch stopwatch(encoding);
    return __real_x264_encoder_encode(encoder, units, count, input, output);
}
/// libavcodec is loaded at runtime, and its functions are looked up by name.
void* __wrap_dlsym(void* library, const char* name) {
    void* const found = __real_dlsym(library, name);
    const std::string_view function = name;
    if (function == "avcodec_send_frame") return Timed<encoding, const AVFrame>::in_place_of(found);
    if (function == "avcodec_receive_packet") return Timed<encoding, AVPacket>::in_place_of(found);
    if (function == "avcodec_send_packet") return Timed<decoding, const AVPacket>::in_place_of(found);
    if (function == "avcodec_receive_frame") return Timed<decoding, AVFrame>::in_place_of(found);
    return found;
}

}  // extern "C"
