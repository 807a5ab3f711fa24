#include "app/core/session/lent_frames.h"

#include <cstring>

namespace quillomar::app {
namespace {

constexpr std::uint32_t kMaxSide = 16384;

bool check_lent_frame(const LentFrameInfo& frame) {
    const auto is_valid_side = [](std::uint32_t side) { return side >= 1 && side <= kMaxSide; };
    return frame.data && is_valid_side(frame.width) && is_valid_side(frame.height) &&
           frame.stride >= 4 * frame.width && frame.stride % 4 == 0 &&
           frame.length == std::uint64_t{frame.height} * frame.stride;
}

}  // namespace

platform::PixelBuffer copy_lent_frame(const FrameLending& lending, std::int64_t session) {
    LentFrameInfo frame{};
    if (lending.acquire(session, &frame) != kLoanDone) return {};
    platform::PixelBuffer copy;
    if (check_lent_frame(frame)) {
        const std::size_t row = std::size_t{4} * frame.width;
        Bytes pixels(row * frame.height);
        for (std::size_t y = 0; y < frame.height; ++y)
            std::memcpy(pixels.data() + y * row, frame.data + y * frame.stride, row);
        copy = {std::make_shared<const Bytes>(std::move(pixels)), frame.width, frame.height};
    }
    lending.release(session, frame.lease_key);
    return copy;
}

}  // namespace quillomar::app
