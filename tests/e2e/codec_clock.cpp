#include "codec_clock.h"

#include <unistd.h>
#include <vpx/vpx_decoder.h>
#include <vpx/vpx_encoder.h>

#include <atomic>

#include "codec/avcodec_library.h"
#include "program.h"

// The linker sends the program's calls to the libraries here first (--wrap).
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

}  // namespace

CodecTime codec_time() { return {encoding, decoding}; }

}  // namespace quillomar::e2e

extern "C" {

decltype(vpx_codec_encode) __real_vpx_codec_encode;
decltype(vpx_codec_decode) __real_vpx_codec_decode;
decltype(avcodec_send_frame) __real_avcodec_send_frame;
decltype(avcodec_receive_packet) __real_avcodec_receive_packet;
decltype(avcodec_send_packet) __real_avcodec_send_packet;
decltype(avcodec_receive_frame) __real_avcodec_receive_frame;

using quillomar::e2e::decoding, quillomar::e2e::encoding, quillomar::e2e::Stopwatch;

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
int __wrap_avcodec_send_frame(AVCodecContext* context, const AVFrame* frame) {
    const Stopwatch stopwatch(encoding);
    return __real_avcodec_send_frame(context, frame);
}
int __wrap_avcodec_receive_packet(AVCodecContext* context, AVPacket* packet) {
    const Stopwatch stopwatch(encoding);
    return __real_avcodec_receive_packet(context, packet);
}
int __wrap_avcodec_send_packet(AVCodecContext* context, const AVPacket* packet) {
    const Stopwatch stopwatch(decoding);
    return __real_avcodec_send_packet(context, packet);
}
int __wrap_avcodec_receive_frame(AVCodecContext* context, AVFrame* frame) {
    const Stopwatch stopwatch(decoding);
    return __real_avcodec_receive_frame(context, frame);
}

}  // extern "C"
