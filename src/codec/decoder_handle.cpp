#include "codec/decoder_handle.h"

namespace quillomar::codec {

using namespace codec_error;

std::expected<std::unique_ptr<DecoderHandle>, CodecError> DecoderHandle::spawn(VpxCodec codec) {
    TRY(auto decoder, create_libvpx_decoder(codec));
    auto handle = std::make_unique<DecoderHandle>();
    const char* name = codec == VpxCodec::Vp9 ? "quillomar-codec-vp9-decoder" : "quillomar-codec-vp8-decoder";
    auto thread = base::Thread::start(
        name, [handle = handle.get(), decoder = std::move(decoder)] { handle->serve(*decoder); });
    if (!thread) return fail(DecodeFailed{"spawn worker: " + thread.error().message()});
    handle->thread_ = *std::move(thread);
    return handle;
}

void DecoderHandle::serve(VideoDecoder& decoder) {
    while (auto frame = frames_.recv()) answers_.send(decoder.decode(*frame));
}

std::expected<std::optional<DecodedFrame>, CodecError> DecoderHandle::decode(ByteView frame) {
    frames_.send(ByteView(frame));
    return answers_.recv().value();
}

}  // namespace quillomar::codec
