#pragma once

#include "base/channel.h"
#include "base/thread.h"
#include "codec/video_decoder.h"

namespace quillomar::codec {

/// A decoder on a thread of its own, which ends with the handle. One thread at a time may call it.
class DecoderHandle : public VideoDecoder {
 public:
    static std::expected<std::unique_ptr<DecoderHandle>, CodecError> spawn(VpxCodec codec = VpxCodec::Vp9);
    ~DecoderHandle() override;

    /// Waits for the decoder's thread.
    std::expected<std::optional<DecodedFrame>, CodecError> decode(ByteView frame) override;

 private:
    using Answer = std::expected<std::optional<DecodedFrame>, CodecError>;
    struct Channels {
        base::Channel<ByteView> frames;  ///< the caller keeps the bytes until the answer
        base::Channel<Answer> answers;
    };
    static void serve(VpxCodec codec, Channels& channels);

    std::shared_ptr<Channels> channels_ = std::make_shared<Channels>();
    base::Thread thread_;
};

}  // namespace quillomar::codec
