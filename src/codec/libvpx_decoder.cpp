/*
 * Decodes VP9 and VP8 packets with libvpx. Each packet passes a limit on its compressed size and a
 * check of its declared picture size before the library decodes it, and the resulting image goes
 * through DecodedPictures to the caller. For VP9, the library also takes its frame memory from a
 * pool that belongs to the decoder and enforces a second size limit.
 */
#include <vpx/vp8dx.h>
#include <vpx/vpx_decoder.h>

#include <algorithm>
#include <list>
#include <utility>

#include "codec/decoded_pictures.h"
#include "codec/encoder_threads.h"
#include "codec/libvpx_decoder.h"
#include "codec/libvpx_library.h"
#include "codec/size_fitting.h"

namespace quillomar::codec {
namespace {

using namespace codec_error;

vpx_codec_iface_t* interface_of(VideoCodec codec) {
    return codec == VideoCodec::Vp9 ? vpx_codec_vp9_dx() : vpx_codec_vp8_dx();
}

/// Provides the memory for the decoded frames of a VP9 decoder. Refuses frames that are too large. This also
/// covers frames whose size can't be checked in advance, because one packet may contain several.
class FrameBufferPool {
 public:
    /// Must be called before the context decodes anything.
    void serve(vpx_codec_ctx_t* context) {
        // The library keeps this pointer for its callbacks, so the pool must stay at the same
        // address as long as the context exists.
        vpx_codec_set_frame_buffer_functions(context, acquire_buffer, release_buffer, this);
    }

 private:
    struct Buffer {
        Bytes bytes;
        bool in_use = false;
    };

    static int acquire_buffer(void* memory, std::size_t size, vpx_codec_frame_buffer_t* picture) {
        constexpr std::size_t kBorders = 512;
        // Allows three planes at full resolution, as 4:4:4 needs, with each side enlarged for
        // borders. The negative result below makes the library give up on the frame.
        constexpr std::size_t kMaxSize = 3 * (kMaxSide + kBorders) * (kMaxSide + kBorders);
        if (size > kMaxSize) return -1;
        std::list<Buffer>& buffers = static_cast<FrameBufferPool*>(memory)->buffers_;
        auto free = std::ranges::find(buffers, false, &Buffer::in_use);
        // Pictures hold pointers to their Buffer, which stay valid because a list doesn't move its
        // elements when it grows.
        if (free == buffers.end()) free = buffers.emplace(free);
        // Only a buffer that isn't in use is replaced, so no picture loses its memory. Larger
        // buffers are reused as they are.
        if (free->bytes.size() < size) free->bytes = Bytes(size);
        free->in_use = true;
        *picture = {.data = free->bytes.data(), .size = free->bytes.size(), .priv = &*free};
        return 0;
    }
    static int release_buffer(void*, vpx_codec_frame_buffer_t* picture) {
        // Clearing priv makes a second release of the same picture harmless; it could otherwise
        // free a buffer that has been handed out again.
        if (auto* const buffer = static_cast<Buffer*>(std::exchange(picture->priv, nullptr)))
            buffer->in_use = false;
        return 0;
    }

    std::list<Buffer> buffers_;
};

class LibvpxDecoder : public VideoDecoder {
 public:
    LibvpxDecoder(VideoCodec codec, VpxContext context) : codec_(codec), context_(std::move(context)) {
        if (codec == VideoCodec::Vp9) memory_.serve(context_.get());
    }

    std::expected<std::optional<DecodedFrame>, CodecError> decode(ByteView frame) override;

 private:
    /// Returns an error if the frame declares a size that is too large, before the library allocates memory
    /// for it.
    Outcome<CodecError> check_declared_size(ByteView frame) const;

    VideoCodec codec_;
    // Must be declared before context_: members are destroyed in reverse order, and destroying the
    // context can still release buffers into this pool.
    FrameBufferPool memory_;
    VpxContext context_;
    DecodedPictures pictures_;
};

Outcome<CodecError> LibvpxDecoder::check_declared_size(ByteView frame) const {
    // The size stays 0 by 0 if the library finds none in the packet, as is usual for frames that
    // aren't keyframes.
    vpx_codec_stream_info_t info{.sz = sizeof info, .w = 0, .h = 0, .is_kf = 0};
    vpx_codec_peek_stream_info(interface_of(codec_), frame.data(), static_cast<unsigned>(frame.size()),
                               &info);
    if (!may_decode(info.w, info.h)) return fail(DecodedDimensionsInvalid{info.w, info.h});
    return {};
}

std::expected<std::optional<DecodedFrame>, CodecError> LibvpxDecoder::decode(ByteView frame) {
    if (frame.empty()) return std::nullopt;
    if (frame.size() > kMaxCompressedFrame) return fail(ChunkTooLarge{kMaxCompressedFrame, frame.size()});
    TRY_DO(check_declared_size(frame));
    if (auto status =
            vpx_codec_decode(context_.get(), frame.data(), static_cast<unsigned>(frame.size()), nullptr, 0)) {
        return fail(DecodeFailed{call_error_message("vpx_codec_decode", status)});
    }
    vpx_codec_iter_t position = nullptr;
    const vpx_image_t* image = vpx_codec_get_frame(context_.get(), &position);
    // Not an error: a packet may update the decoder without showing a picture.
    if (image == nullptr) return std::nullopt;
    // d_w and d_h are the visible size; the planes can be larger, so rows must be stepped through
    // by stride.
    return pictures_.take({.y = image->planes[VPX_PLANE_Y],
                           .u = image->planes[VPX_PLANE_U],
                           .v = image->planes[VPX_PLANE_V],
                           .y_stride = image->stride[VPX_PLANE_Y],
                           .u_stride = image->stride[VPX_PLANE_U],
                           .v_stride = image->stride[VPX_PLANE_V],
                           .width = image->d_w,
                           .height = image->d_h,
                           .full_chroma = image->fmt == VPX_IMG_FMT_I444});
}

}  // namespace

std::expected<std::unique_ptr<VideoDecoder>, CodecError> create_libvpx_decoder(VideoCodec codec) {
    const vpx_codec_dec_cfg_t config{.threads = std::max(encoder_threads(), 4U), .w = 0, .h = 0};
    // The context has an owner before it is initialized, so the error return below frees it too.
    VpxContext context(new vpx_codec_ctx_t{});
    if (auto status = vpx_codec_dec_init(context.get(), interface_of(codec), &config, 0)) {
        return fail(DecodeFailed{call_error_message("vpx_codec_dec_init_ver", status)});
    }
    // Filters each row as soon as it is decoded, instead of the whole frame at the end.
    if (codec == VideoCodec::Vp9) vpx_codec_control(context.get(), VP9D_SET_LOOP_FILTER_OPT, 1);
    return std::make_unique<LibvpxDecoder>(codec, std::move(context));
}

}  // namespace quillomar::codec
