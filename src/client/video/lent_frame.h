#pragma once

#include <cstdint>

extern "C" {

/// A video frame that the user interface has acquired.
struct LentFrameInfo {
    const std::uint8_t* data;  ///< B, G, R, A
    std::uint64_t length;
    std::uint32_t width;
    std::uint32_t height;
    std::uint32_t stride;  ///< bytes per row
    std::uint32_t reserved;
    std::uint64_t sequence;  ///< counts a session's frames, from 1
    std::uint64_t lease_key;
};

enum FrameLoanStatus : std::int32_t {
    kLoanInvalidArgument = -1,
    kLoanDone = 0,
    kLoanNoNewFrame = 1,
    kLoanAlreadyAcquired = 2,
    kLoanUnknownSession = 3,
    kLoanUnknownLease = 4,
};

/// Acquire and release the newest video frame of a session. The pixels remain unchanged until the frame is
/// released, even if the session ends. Only one frame per session can be acquired at a time. Thread-safe.
std::int32_t quillomar_frame_acquire(std::int64_t session_id, LentFrameInfo* frame);
std::int32_t quillomar_frame_release(std::int64_t session_id, std::uint64_t lease_key);

}  // extern "C"

static_assert(sizeof(LentFrameInfo) == 48);
