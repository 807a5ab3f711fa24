#pragma once

#include <string_view>

/// Which build of the system this is.
namespace quillomar::base {

extern const std::string_view kVersion;  ///< such as "4.1.36"
inline constexpr std::string_view kBuildProfile = "release";
/// The commit that it was built from, in 40 hexadecimal digits.
extern const std::string_view kSourceCommit;

}  // namespace quillomar::base
