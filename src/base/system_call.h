#pragma once

#include <cerrno>
#include <cstddef>

#include "base/io_error.h"
#include "base/result.h"

namespace quillomar::base {

/// Does a system call again when a signal cut it short; gives its result, or the error that errno tells.
template <typename Call>
std::expected<std::size_t, IoError> retry_interrupted(Call&& call) {
    while (true) {
        auto result = call();
        if (result >= 0) return static_cast<std::size_t>(result);
        if (errno != EINTR) return fail(IoError::last());
    }
}

}  // namespace quillomar::base
