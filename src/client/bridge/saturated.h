#pragma once

#include <algorithm>
#include <cstdint>
#include <limits>

namespace quillomar::client::bridge {

/// Unsigned numbers as the user interface has them: signed, and the largest one for all that don't fit.
constexpr std::int32_t saturated(std::uint32_t number) {
    return static_cast<std::int32_t>(
        std::min(number, std::uint32_t{std::numeric_limits<std::int32_t>::max()}));
}
constexpr std::int64_t saturated(std::uint64_t number) {
    return static_cast<std::int64_t>(
        std::min(number, std::uint64_t{std::numeric_limits<std::int64_t>::max()}));
}

}  // namespace quillomar::client::bridge
