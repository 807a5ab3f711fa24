#pragma once

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavutil/opt.h>
}

#include <memory>
#include <string>
#include <string_view>

/// The parts of libavcodec that both the encoder and the decoder use.
namespace quillomar::codec {

/// The functions of libavcodec and libavutil, under their original names. The library is loaded only when the
/// first codec needs it, because loading it and its hundred dependencies takes 20 ms.
class AvLibrary {
    template <typename Function>
    Function find(const char* name) const;
    void* const loaded_;

 public:
    AvLibrary();
    /// Returns false if the library isn't installed. No function may be called then.
    explicit operator bool() const { return loaded_ != nullptr; }

#define AV_FUNCTION(name) decltype(&::name) const name = find<decltype(&::name)>(#name)
    AV_FUNCTION(av_buffer_create);
    AV_FUNCTION(av_frame_alloc);
    AV_FUNCTION(av_frame_free);
    AV_FUNCTION(av_frame_new_side_data);
    AV_FUNCTION(av_log_set_level);
    AV_FUNCTION(av_new_packet);
    AV_FUNCTION(av_opt_set);
    AV_FUNCTION(av_packet_alloc);
    AV_FUNCTION(av_packet_free);
    AV_FUNCTION(av_strerror);
    AV_FUNCTION(avcodec_alloc_context3);
    AV_FUNCTION(avcodec_find_decoder);
    AV_FUNCTION(avcodec_find_encoder_by_name);
    AV_FUNCTION(avcodec_free_context);
    AV_FUNCTION(avcodec_open2);
    AV_FUNCTION(avcodec_receive_frame);
    AV_FUNCTION(avcodec_receive_packet);
    AV_FUNCTION(avcodec_send_frame);
    AV_FUNCTION(avcodec_send_packet);
#undef AV_FUNCTION
};
/// Loads the library on the first call.
const AvLibrary& av();

/// Returns a message such as `avcodec_send_frame returned -12 (Cannot allocate memory)`.
std::string call_error_message(std::string_view call, int status);

template <typename T, auto release>
struct ReleaseAv {
    void operator()(T* object) const { (av().*release)(&object); }
};
using AvContext =
    std::unique_ptr<AVCodecContext, ReleaseAv<AVCodecContext, &AvLibrary::avcodec_free_context>>;
using AvFrame = std::unique_ptr<AVFrame, ReleaseAv<AVFrame, &AvLibrary::av_frame_free>>;
using AvPacket = std::unique_ptr<AVPacket, ReleaseAv<AVPacket, &AvLibrary::av_packet_free>>;

/// Returns a context that isn't open yet. Switches off the library's own log messages.
AvContext new_av_context(const AVCodec& codec);

}  // namespace quillomar::codec
