#pragma once

#include <cstdint>
#include <memory>
#include <optional>

#include "base/bytes.h"

namespace quillomar::platform {

struct PointerPicture {
    std::uint16_t width = 0;
    std::uint16_t height = 0;
    std::uint16_t hotspot_x = 0;  ///< inside the picture
    std::uint16_t hotspot_y = 0;
    Bytes rgba;  ///< R, G, B (already multiplied by A), A
};

struct PointerPosition {
    double x;  ///< on the whole desktop, in points
    double y;
};

class Pointer {
 public:
    virtual ~Pointer() = default;
    virtual std::optional<PointerPosition> position() = 0;
    /// The same object as before while the picture doesn't change; none when there is no pointer.
    virtual std::shared_ptr<const PointerPicture> picture() = 0;
};

}  // namespace quillomar::platform
