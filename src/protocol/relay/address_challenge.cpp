#include "protocol/relay/address_challenge.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/strings.h"

namespace quillomar::protocol {
namespace {

constexpr std::string_view kTag = "ZQ-POP-CHC1";
constexpr std::string_view kChallenge = "challenge", kEcho = "echo";

std::string build(std::string_view kind, std::string_view token) {
    return fmt::format("{} {} {}\n", kTag, kind, token);
}

std::optional<std::string_view> parse(ByteView payload, std::string_view kind) {
    if (!text_of(payload).starts_with(kTag)) return std::nullopt;
    const auto words = base::split_whitespace(text_of(payload));
    if (words.size() < 3 || words[0] != kTag || words[1] != kind) return std::nullopt;
    const bool hexadecimal = std::ranges::all_of(
        words[2], [](char digit) { return std::isxdigit(static_cast<unsigned char>(digit)) != 0; });
    return words[2].size() == kAddressTokenLen && hexadecimal ? std::optional(words[2]) : std::nullopt;
}

}  // namespace

std::string build_address_challenge(std::string_view token) { return build(kChallenge, token); }
std::string build_address_echo(std::string_view token) { return build(kEcho, token); }

std::optional<std::string_view> parse_address_challenge(ByteView payload) {
    return parse(payload, kChallenge);
}
std::optional<std::string_view> parse_address_echo(ByteView payload) { return parse(payload, kEcho); }

}  // namespace quillomar::protocol
