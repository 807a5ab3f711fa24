#pragma once

#include <cstdint>
#include <expected>
#include <map>
#include <mutex>
#include <optional>

#include "base/debug_form.h"
#include "client/video/lent_frame.h"
#include "platform/video_texture.h"

namespace quillomar::client {

enum class FrameRejected : std::uint8_t { ZeroSize, TooLarge, LengthMismatch };

/// Keeps the newest video frame of each session until the user interface acquires it. Thread-safe.
class FrameSlots {
 public:
    static FrameSlots& instance();

    void open(std::int64_t session_id);
    void close(std::int64_t session_id);
    /// Replaces the frame in the slot. Returns its sequence number, or 0 if the session is closed.
    std::expected<std::uint64_t, FrameRejected> store(std::int64_t session_id, platform::PixelBuffer frame);

    FrameLoanStatus acquire(std::int64_t session_id, LentFrameInfo& frame);
    FrameLoanStatus release(std::int64_t session_id, std::uint64_t lease_key);

 private:
    struct Slot {
        std::optional<platform::PixelBuffer> latest;
        std::uint64_t stored = 0;                ///< number of frames so far
        std::optional<std::uint64_t> lease_key;  ///< lease of the acquired frame
    };
    struct Loan {
        std::int64_t session_id;
        platform::PixelBuffer frame;
    };

    std::mutex slots_lock_;
    std::map<std::int64_t, Slot> slots_;
    std::map<std::uint64_t, Loan> loans_;  ///< by lease key
    std::uint64_t last_lease_key_ = 0;
};

}  // namespace quillomar::client
