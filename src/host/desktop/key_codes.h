#pragma once

#include <cstdint>
#include <optional>

namespace quillomar::host {

/// Returns the virtual key code for a key of the USB HID keyboard page, or std::nullopt if the platform's
/// keyboard has no such key.
std::optional<std::uint16_t> key_code_for_usage(std::uint16_t usage);

}  // namespace quillomar::host
