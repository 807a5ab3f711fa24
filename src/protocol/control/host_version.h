#pragma once

#include <compare>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/debug_form.h"

namespace quillomar::protocol {

/// The version of a host program, such as `4.1.36`.
struct HostVersion {
    std::uint16_t major = 0;
    std::uint16_t minor = 0;
    std::uint16_t patch = 0;

    /// Accepts surrounding whitespace and leading zeros.
    static std::optional<HostVersion> parse(std::string_view text);
    /// Accepts only the format of text().
    static std::optional<HostVersion> parse_canonical(std::string_view text);

    std::string text() const;
    std::strong_ordering operator<=>(const HostVersion&) const = default;
    DEBUG_FIELDS(HostVersion, major, minor, patch)
};

}  // namespace quillomar::protocol
