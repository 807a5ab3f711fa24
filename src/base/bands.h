#pragma once

#include <cstddef>
#include <functional>

namespace quillomar::base {

/// Calls `work(first, last)` for parts of 0..count that together are the whole, on up to four threads at
/// once, and returns when all are done. A part is never smaller than `least`.
void in_bands(std::size_t count, std::size_t least,
              const std::function<void(std::size_t, std::size_t)>& work);

/// How many rows of pixels it takes at least until it pays to have a band of them copied or converted by
/// another thread.
std::size_t least_rows(std::size_t width);

}  // namespace quillomar::base
