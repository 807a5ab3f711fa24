#pragma once

#include <string_view>

#include "base/io_error.h"

namespace quillomar::base {

/// The kind in words: `entity not found`.
std::string_view description(IoErrorKind kind);

}  // namespace quillomar::base
