#include "base/clock.h"

namespace quillomar::base {
namespace {

template <typename Unit>
std::uint64_t unix_time() {
    auto since_epoch = std::chrono::system_clock::now().time_since_epoch();
    auto count = std::chrono::duration_cast<Unit>(since_epoch).count();
    return count < 0 ? 0 : static_cast<std::uint64_t>(count);
}

}  // namespace

std::uint64_t unix_time_ms() { return unix_time<std::chrono::milliseconds>(); }
std::uint64_t unix_time_us() { return unix_time<std::chrono::microseconds>(); }

}  // namespace quillomar::base
