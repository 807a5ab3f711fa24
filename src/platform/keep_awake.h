#pragma once

#include <cstdint>
#include <memory>

namespace quillomar::platform {

/// Keeps the displays from going to sleep for as long as it lives.
class KeepAwake {
 public:
    virtual ~KeepAwake() = default;
    /// A number for the log.
    virtual std::uint32_t id() const = 0;
};

/// Wakes them first. None when the system refuses, or has no display.
std::unique_ptr<KeepAwake> keep_displays_awake();

}  // namespace quillomar::platform
