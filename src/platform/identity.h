#pragma once

#include <string_view>

namespace quillomar::platform {

/// The platform in sign-in requests, update checks and signed requests. The account service knows these
/// programs by no other name, even on Linux.
inline constexpr std::string_view kPlatformKey = "macos";

/// The system that this device runs, as it reports it to the account's other devices.
inline constexpr std::string_view kDeviceOs = "linux";
/// The same system, as users read it.
inline constexpr std::string_view kDeviceOsName = "Linux";

}  // namespace quillomar::platform
