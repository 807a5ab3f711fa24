#pragma once

#include <expected>
#include <memory>
#include <string>

#include "base/buffer_pool.h"
#include "codec/size_fitting.h"
#include "platform/captured_frame.h"

namespace quillomar::codec {

/// Scales video frames down: each new pixel is the exact mean of the area that it covers. Only the rows that
/// differ from the previous frame are computed. If the frame has the same pixel buffer as the previous one,
/// so does the result.
class FrameScaler {
 public:
    std::expected<platform::CapturedFrame, std::string> downsample_bgra(const platform::CapturedFrame& frame,
                                                                        Size target);

 private:
    base::BufferPool buffers_;
    std::shared_ptr<const Bytes> source_;  ///< pixels of the last frame
    Size source_size_;
    std::shared_ptr<const Bytes> scaled_;  ///< scaled pixels of the last frame
    Size scaled_size_;
};

}  // namespace quillomar::codec
