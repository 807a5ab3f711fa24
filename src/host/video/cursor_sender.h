#pragma once

#include <cstdint>
#include <expected>
#include <memory>
#include <optional>
#include <vector>

#include "codec/size_fitting.h"
#include "host/desktop/platform_backend.h"
#include "host/link/session_link.h"
#include "protocol/video/cursor.h"

namespace quillomar::host {

/// Keeps the controller up to date on the host's pointer, which isn't part of the captured picture. When the
/// controller has connected again, replace this object with a new one.
class CursorSender {
 public:
    /// Sends what has changed. Call this for each captured frame, even if only the pointer has moved.
    /// `encoded` is the size of the controller's video. Returns false if nothing has changed. An error ends
    /// the session.
    std::expected<bool, std::string> update(SessionLink& link, PlatformBackend& backend,
                                            const CapturedFrame& frame, codec::Size encoded);
    /// Makes the next update() send the position again, because it may have been lost.
    void repeat_position() { sent_position_.reset(); }
    /// Sends the shape again at increasing intervals, because it may have been lost, and controllers can't
    /// request it.
    void repeat_shape(SessionLink& link, Instant now);

 private:
    /// Returns false if the shape must be sent again later.
    bool send_shape(SessionLink& link, const platform::PointerPicture& picture, std::uint64_t time_us);
    bool send_chunks(SessionLink& link, std::uint64_t time_us) const;
    void log_failure(const platform::PointerPicture& picture, std::string_view step,
                     const protocol::ProtocolError& error);

    std::shared_ptr<const platform::PointerPicture> last_picture_;
    std::optional<std::uint64_t> sent_id_;
    std::vector<protocol::CursorShapeChunk> chunks_;  ///< chunks of the last shape
    Duration repeat_after_{};
    std::optional<Instant> repeat_at_;
    std::optional<protocol::CursorPosition> sent_position_;
    bool failure_logged_ = false;
};

/// Returns an id that is the same for equal images with equal hotspots, in every session.
std::uint64_t cursor_id(const platform::PointerPicture& picture);

}  // namespace quillomar::host
