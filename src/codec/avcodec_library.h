#pragma once

extern "C" {
#include <libavcodec/avcodec.h>
}

#include <memory>
#include <string>
#include <string_view>

/// What the encoder and the decoder share of libavcodec.
namespace quillomar::codec {

/// `avcodec_send_frame returned -12 (Cannot allocate memory)`
std::string failed_call(std::string_view call, int status);

template <typename T, void (*release)(T**)>
struct ReleaseAv {
    void operator()(T* object) const { release(&object); }
};
using AvContext = std::unique_ptr<AVCodecContext, ReleaseAv<AVCodecContext, avcodec_free_context>>;
using AvFrame = std::unique_ptr<AVFrame, ReleaseAv<AVFrame, av_frame_free>>;
using AvPacket = std::unique_ptr<AVPacket, ReleaseAv<AVPacket, av_packet_free>>;

/// A context that is not open yet. The library keeps its own messages to itself.
AvContext new_av_context(const AVCodec& codec);

}  // namespace quillomar::codec
