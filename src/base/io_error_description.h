#pragma once

#include <string_view>

#include "base/io_error.h"

namespace quillomar::base {

/// Returns a description such as `entity not found`.
std::string_view description(IoErrorKind kind);

}  // namespace quillomar::base
