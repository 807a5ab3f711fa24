#pragma once

#include <cstdint>
#include <memory>

namespace quillomar::platform {

/// Keeps the displays from turning off until it is destroyed.
class KeepAwake {
 public:
    virtual ~KeepAwake() = default;
    /// Returns a number that identifies this request in the log.
    virtual std::uint32_t id() const = 0;
};

/// Turns the displays on and keeps them on. Returns nullptr if the system refuses, or if there is no display.
std::unique_ptr<KeepAwake> keep_displays_awake();

}  // namespace quillomar::platform
