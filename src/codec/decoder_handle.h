#pragma once

#include "base/channel.h"
#include "base/thread.h"
#include "codec/video_decoder.h"

namespace quillomar::codec {

/// A decoder on a thread of its own, which ends with the handle. One thread at a time may call it.
class DecoderHandle : public VideoDecoder {
 public:
    static std::expected<std::unique_ptr<DecoderHandle>, CodecError> spawn(VpxCodec codec = VpxCodec::Vp9);
    ~DecoderHandle() override { frames_.close(); }

    /// Waits for the decoder's thread.
    std::expected<std::optional<DecodedFrame>, CodecError> decode(ByteView frame) override;

 private:
    void serve(VideoDecoder& decoder);

    base::Channel<ByteView> frames_;  ///< the caller keeps the bytes until the answer
    base::Channel<std::expected<std::optional<DecodedFrame>, CodecError>> answers_;
    base::Thread thread_;  // last, so that it has ended before the channels go
};

}  // namespace quillomar::codec
