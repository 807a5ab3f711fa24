#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "protocol/video/cursor.h"

namespace quillomar::client {

/// Tracks the position and shape of the host's pointer, which the host sends separately from the video. Keeps
/// earlier shapes, because the host refers to them by their ids.
class CursorShapes {
 public:
    /// Clears the position if the payload is invalid.
    void on_position(ByteView payload);
    void on_shape(ByteView payload);
    void on_shape_chunk(ByteView payload);

    const std::optional<protocol::CursorPosition>& position() const { return position_; }
    /// Returns the shape with its pixels, or nullptr if the host has referred to one that is no longer known.
    const std::shared_ptr<const protocol::CursorShape>& shape() const { return shape_; }

 private:
    /// The received chunks of an encoded shape.
    struct Assembly {
        std::uint64_t shape_id;
        std::uint32_t total_bytes;
        std::vector<std::optional<Bytes>> chunks;
    };

    std::optional<protocol::CursorPosition> position_;
    std::shared_ptr<const protocol::CursorShape> shape_;
    std::vector<std::shared_ptr<const protocol::CursorShape>> known_;  ///< least recently used first
    std::vector<Assembly> assemblies_;                                 ///< oldest first
};

}  // namespace quillomar::client
