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

/// Keeps the controller up to date on the host's pointer, which is no part of the captured picture. A
/// controller that has connected anew needs a new one.
class CursorSender {
 public:
    /// Sends what has changed. Called for each captured frame, also when only the pointer has moved since the
    /// last one. `encoded`: the size of the controller's picture. False when nothing has changed; the error
    /// ends the session.
    std::expected<bool, std::string> update(SessionLink& link, PlatformBackend& backend,
                                            const CapturedFrame& frame, codec::Size encoded);
    /// The position may have got lost on its way: the next update() sends it again.
    void repeat_position() { sent_position_.reset(); }
    /// So may the shape, and nobody asks for it: it goes out again now and then.
    void repeat_shape(SessionLink& link, Instant now);

 private:
    /// False when it has to be tried again.
    bool send_shape(SessionLink& link, const platform::PointerPicture& picture, std::uint64_t time_us);
    bool send_chunks(SessionLink& link, std::uint64_t time_us) const;
    void complain(const platform::PointerPicture& picture, std::string_view step,
                  const protocol::ProtocolError& error);

    std::shared_ptr<const platform::PointerPicture> last_picture_;
    std::optional<std::uint64_t> sent_id_;
    std::vector<protocol::CursorShapeChunk> chunks_;  ///< of the shape that was sent last
    Duration repeat_after_{};
    std::optional<Instant> repeat_at_;
    std::optional<protocol::CursorPosition> sent_position_;
    bool complained_ = false;
};

/// Equal pictures with equal hotspots have the same id, in every session.
std::uint64_t cursor_id(const platform::PointerPicture& picture);

}  // namespace quillomar::host
