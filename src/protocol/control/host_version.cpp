#include "protocol/control/host_version.h"

#include <fmt/format.h>

#include <algorithm>
#include <limits>

#include "base/strings.h"

namespace quillomar::protocol {
namespace {

std::optional<std::uint16_t> parse_component(std::string_view digits) {
    auto is_digit = [](char c) { return c >= '0' && c <= '9'; };
    if (digits.empty() || digits.size() > 5 || !std::all_of(digits.begin(), digits.end(), is_digit))
        return {};
    std::uint32_t value = 0;
    for (char digit : digits) value = value * 10 + static_cast<std::uint32_t>(digit - '0');
    if (value > std::numeric_limits<std::uint16_t>::max()) return {};
    return static_cast<std::uint16_t>(value);
}

}  // namespace

std::optional<HostVersion> HostVersion::parse(std::string_view text) {
    text = base::trim(text);
    std::size_t first = text.find('.');
    if (first == std::string_view::npos) return {};
    std::size_t second = text.find('.', first + 1);
    if (second == std::string_view::npos) return {};
    auto major = parse_component(text.substr(0, first));
    auto minor = parse_component(text.substr(first + 1, second - first - 1));
    auto patch = parse_component(text.substr(second + 1));
    if (!major || !minor || !patch) return {};
    return HostVersion{*major, *minor, *patch};
}

std::optional<HostVersion> HostVersion::parse_canonical(std::string_view text) {
    auto version = parse(text);
    if (version && version->text() != text) return {};
    return version;
}

std::string HostVersion::text() const { return fmt::format("{}.{}.{}", major, minor, patch); }

}  // namespace quillomar::protocol
