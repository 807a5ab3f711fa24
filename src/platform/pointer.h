#pragma once

#include <cstdint>
#include <memory>
#include <optional>

#include "base/bytes.h"

namespace quillomar::platform {

struct PointerPicture {
    std::uint16_t width = 0;
    std::uint16_t height = 0;
    std::uint16_t hotspot_x = 0;  ///< position in the image that points
    std::uint16_t hotspot_y = 0;
    Bytes rgba;  ///< R, G, B, A for each pixel, with premultiplied alpha
};

struct PointerPosition {
    double x;  ///< on the whole desktop, in points
    double y;
};

class Pointer {
 public:
    virtual ~Pointer() = default;
    virtual std::optional<PointerPosition> position() = 0;
    /// Returns the pointer's current image, or nullptr if there is no pointer. Returns the same object until
    /// the image changes.
    virtual std::shared_ptr<const PointerPicture> picture() = 0;
};

}  // namespace quillomar::platform
