#pragma once

#include <utility>

namespace quillomar::base {

/// Makes an object that all threads share, for a `static` reference. It is never destroyed: threads may still
/// be at work with it while the process ends.
template <typename T, typename... Arguments>
T& immortal(Arguments&&... arguments) {
    return *new T(std::forward<Arguments>(arguments)...);
}

}  // namespace quillomar::base
