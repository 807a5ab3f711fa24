#pragma once

#include <string_view>

namespace quillomar::platform {

/// The platform's name in requests to the account service. The service knows these programs only by this
/// name, even on Linux.
inline constexpr std::string_view kPlatformKey = "macos";

/// This device's system, as reported to the account's other devices.
inline constexpr std::string_view kDeviceOs = "linux";
/// This device's system, as shown to users.
inline constexpr std::string_view kDeviceOsName = "Linux";

}  // namespace quillomar::platform
