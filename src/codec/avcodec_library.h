#pragma once

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavutil/opt.h>
}

#include <memory>
#include <string>
#include <string_view>

/// What the encoder and the decoder share of libavcodec.
namespace quillomar::codec {

/// The functions of libavcodec and libavutil, by their own names. They bring a hundred libraries along, which
/// take 20 ms to load: that waits for the first codec that needs them.
class AvLibrary {
    template <typename Function>
    Function find(const char* name) const;
    void* const loaded_;

 public:
    AvLibrary();
    /// False on a machine without it. Then nothing may be called.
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
/// Loads the library when it is called for the first time.
const AvLibrary& av();

/// `avcodec_send_frame returned -12 (Cannot allocate memory)`
std::string failed_call(std::string_view call, int status);

template <typename T, auto release>
struct ReleaseAv {
    void operator()(T* object) const { (av().*release)(&object); }
};
using AvContext =
    std::unique_ptr<AVCodecContext, ReleaseAv<AVCodecContext, &AvLibrary::avcodec_free_context>>;
using AvFrame = std::unique_ptr<AVFrame, ReleaseAv<AVFrame, &AvLibrary::av_frame_free>>;
using AvPacket = std::unique_ptr<AVPacket, ReleaseAv<AVPacket, &AvLibrary::av_packet_free>>;

/// A context that is not open yet. The library keeps its own messages to itself.
AvContext new_av_context(const AVCodec& codec);

}  // namespace quillomar::codec
