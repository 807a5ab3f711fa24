#pragma once

#include <expected>
#include <memory>
#include <string>

#include "base/buffer_pool.h"
#include "codec/size_fitting.h"
#include "platform/captured_frame.h"

namespace quillomar::codec {

/// Makes frames smaller: each new pixel is the exact mean of the area that it covers. Only what differs from
/// the frame before costs much; a frame with the same pixels gives the same pixels again.
class FrameScaler {
 public:
    std::expected<platform::CapturedFrame, std::string> downsample_bgra(const platform::CapturedFrame& frame,
                                                                        Size target);

 private:
    base::BufferPool buffers_;
    std::shared_ptr<const Bytes> source_;  ///< of the last frame
    Size source_size_;
    std::shared_ptr<const Bytes> scaled_;  ///< what it became
    Size scaled_size_;
};

}  // namespace quillomar::codec
