#pragma once

#include <string_view>

namespace quillomar::base {

/// Of every program and library that is built from here.
inline constexpr std::string_view kVersion = "4.1.36";

}  // namespace quillomar::base
