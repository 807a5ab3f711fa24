#pragma once

#include <utility>

namespace quillomar::base {

/// Creates an object for a `static` reference that all threads share. It is never destroyed, because threads
/// may still use it while the process ends.
template <typename T, typename... Arguments>
T& make_leaked(Arguments&&... arguments) {
    return *new T(std::forward<Arguments>(arguments)...);
}

}  // namespace quillomar::base
