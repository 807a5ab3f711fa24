#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "protocol/video/cursor.h"

namespace quillomar::client {

/// Where the host's pointer is and what it looks like, from the messages that the host sends beside the
/// video. Shapes are kept, because the host names one that it has sent before only by its id.
class CursorShapes {
 public:
    /// A payload that can't be read clears the position.
    void on_position(ByteView payload);
    void on_shape(ByteView payload);
    void on_shape_chunk(ByteView payload);

    const std::optional<protocol::CursorPosition>& position() const { return position_; }
    /// With its pixels; nothing when the host named one that isn't known here any more.
    const std::shared_ptr<const protocol::CursorShape>& shape() const { return shape_; }

 private:
    /// The encoded shape, as far as it has come.
    struct Assembly {
        std::uint64_t shape_id;
        std::uint32_t total_bytes;
        std::vector<std::optional<Bytes>> chunks;
    };

    std::optional<protocol::CursorPosition> position_;
    std::shared_ptr<const protocol::CursorShape> shape_;
    std::vector<std::shared_ptr<const protocol::CursorShape>> known_;  ///< the longest unused first
    std::vector<Assembly> assemblies_;                                 ///< the oldest first
};

}  // namespace quillomar::client
