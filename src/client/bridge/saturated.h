#pragma once

#include <algorithm>
#include <cstdint>
#include <limits>
#include <utility>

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

/// The other way round, and perhaps shorter: a field that has no sign on the wire.
template <typename Field>
constexpr Field unsigned_field(std::int64_t value) {
    constexpr auto kMost = std::numeric_limits<Field>::max();
    if (std::cmp_greater(value, kMost)) return kMost;
    return static_cast<Field>(std::max<std::int64_t>(value, 0));
}

}  // namespace quillomar::client::bridge
