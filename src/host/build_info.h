#pragma once

#include <string_view>

/// Which build of the daemon this is.
namespace quillomar::host {

inline constexpr std::string_view kHostVersion = "4.1.36";
inline constexpr std::string_view kBuildProfile = "release";
/// The commit that it was built from, in 40 hexadecimal digits.
extern const std::string_view kSourceCommit;

}  // namespace quillomar::host
