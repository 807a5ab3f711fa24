#pragma once

#include <string_view>

/// Identifies the build.
namespace quillomar::base {

extern const std::string_view kVersion;  ///< for example "4.1.36"
inline constexpr std::string_view kBuildProfile = "release";
/// Source commit of the build, 40 hexadecimal digits.
extern const std::string_view kSourceCommit;

}  // namespace quillomar::base
