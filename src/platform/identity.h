#pragma once

#include <string_view>

/// What the system calls its platform, on the wire, in stored records and to people, whatever it runs on.
namespace quillomar::platform {

inline constexpr std::string_view kPlatformKey = "macos";
inline constexpr std::string_view kPlatformName = "macOS";

}  // namespace quillomar::platform
