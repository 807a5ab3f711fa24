#pragma once

#include <cerrno>
#include <cstddef>

#include "base/io_error.h"
#include "base/result.h"

namespace quillomar::base {

/// Repeats a system call if it was interrupted by a signal. Returns its result, or the error in errno.
template <typename Call>
std::expected<std::size_t, IoError> retry_interrupted(Call&& call) {
    while (true) {
        auto result = call();
        if (result >= 0) return static_cast<std::size_t>(result);
        if (errno != EINTR) return fail(IoError::last());
    }
}

}  // namespace quillomar::base
