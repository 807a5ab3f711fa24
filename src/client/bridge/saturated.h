#pragma once

#include <algorithm>
#include <cstdint>
#include <limits>
#include <utility>

namespace quillomar::client::bridge {

/// Converts unsigned numbers to the signed types of the user interface. Numbers that don't fit become the
/// maximum.
constexpr std::int32_t saturated(std::uint32_t number) {
    return static_cast<std::int32_t>(
        std::min(number, std::uint32_t{std::numeric_limits<std::int32_t>::max()}));
}
constexpr std::int64_t saturated(std::uint64_t number) {
    return static_cast<std::int64_t>(
        std::min(number, std::uint64_t{std::numeric_limits<std::int64_t>::max()}));
}

/// Converts a signed number to an unsigned field of the protocol. Numbers that don't fit become 0 or the
/// maximum.
template <typename Field>
constexpr Field unsigned_field(std::int64_t value) {
    constexpr auto kMax = std::numeric_limits<Field>::max();
    if (std::cmp_greater(value, kMax)) return kMax;
    return static_cast<Field>(std::max<std::int64_t>(value, 0));
}

}  // namespace quillomar::client::bridge
