#pragma once

#include <cstdint>
#include <memory>
#include <optional>

#include "host/desktop/platform_backend.h"
#include "host/session/session_link.h"
#include "host/session/video_pipeline.h"
#include "protocol/cursor.h"

namespace quillomar::host {

/// Keeps the controller up to date on the host's pointer, which is no part of the captured picture.
class CursorSender {
 public:
    /// Called for each encoded frame, with the capture that it was made from. Sends what has changed. The
    /// error ends the session.
    Outcome<std::string> update(SessionLink& link, PlatformBackend& backend, const CapturedFrame& frame,
                                codec::Size encoded);

 private:
    void send_shape(SessionLink& link, const platform::PointerPicture& picture, std::uint64_t time_us);
    bool send_chunks(SessionLink& link, const std::vector<protocol::CursorShapeChunk>& chunks,
                     std::uint64_t time_us);

    std::shared_ptr<const platform::PointerPicture> sent_picture_;
    std::optional<std::uint64_t> sent_id_;
    std::optional<protocol::CursorPosition> sent_position_;
    bool complained_ = false;
};

/// Equal pictures with equal hotspots have the same id, in every session.
std::uint64_t cursor_id(const platform::PointerPicture& picture);

}  // namespace quillomar::host
