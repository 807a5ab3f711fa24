#pragma once

#include <cstddef>
#include <functional>

namespace quillomar::base {

/// Splits the range 0..count into parts of at least `min_rows_per_thread` items, and calls `work(first,
/// last)` for each part, on up to four threads. Blocks until all parts are done.
void parallel_for(std::size_t count, std::size_t min_rows_per_thread,
                  const std::function<void(std::size_t, std::size_t)>& work);

/// Returns the minimum number of pixel rows for which it pays off to copy or convert them on another thread.
std::size_t min_rows_per_thread(std::size_t width);

}  // namespace quillomar::base
