#include "protocol/relay/relay_texts.h"

#include <fmt/format.h>

#include <algorithm>
#include <limits>

#include "base/hex.h"
#include "base/strings.h"
#include "base/utf8.h"

namespace quillomar::protocol {
namespace {

std::uint64_t later(std::uint64_t time_us) {
    constexpr std::uint64_t kMax = std::numeric_limits<std::uint64_t>::max();
    return time_us > kMax - kMessageLifetimeUs ? kMax : time_us + kMessageLifetimeUs;
}

}  // namespace

std::optional<std::string_view> KeyValues::get(std::string_view key) const {
    auto found = values.find(key);
    return found == values.end() ? std::nullopt : std::optional(found->second);
}

bool KeyValues::repeats(std::string_view key) const {
    return std::find(repeated.begin(), repeated.end(), key) != repeated.end();
}

KeyValues read_key_values(std::span<const std::string_view> tokens) {
    KeyValues fields;
    for (std::string_view token : tokens) {
        std::size_t equals = token.find('=');
        if (equals == std::string_view::npos) {
            if (!fields.malformed) fields.malformed = token;
            continue;
        }
        std::string_view key = token.substr(0, equals);
        bool added = fields.values.insert_or_assign(key, token.substr(equals + 1)).second;
        if (!added) fields.repeated.push_back(key);
    }
    return fields;
}

std::optional<std::uint64_t> number_of(const KeyValues& fields, std::string_view key) {
    auto value = fields.get(key);
    return value ? base::parse_u64(*value) : std::nullopt;
}

std::expected<std::string_view, std::string> require_field(const KeyValues& fields, std::string_view key) {
    auto value = fields.get(key);
    if (!value) return fail(fmt::format("missing {}", key));
    return *value;
}

std::expected<KeyValues, std::string> fed_reply_kv(ByteView datagram, std::string_view kind) {
    if (!base::is_utf8(datagram)) return fail("fed reply not utf8: invalid sequence");
    std::vector<std::string_view> tokens = base::split_whitespace(text_of(datagram));
    if (tokens.size() < 2 || tokens[0] != "ZQ-RV1" || tokens[1] != kind) {
        return fail(fmt::format("not an ZQ-RV1 {} reply", kind));
    }
    return read_key_values(std::span(tokens).subspan(2));
}

std::string cid_text(std::uint64_t connection_id) { return fmt::format("{:#018x}", connection_id); }

std::optional<std::uint64_t> parse_fed_cid(std::string_view text) {
    if (text.starts_with("0x")) text.remove_prefix(2);
    return base::parse_u64(text, 16);
}

template <std::size_t N>
std::expected<std::array<std::uint8_t, N>, std::string> decode_hex_array(std::string_view text) {
    if (text.size() != 2 * N) return fail("bad hex length");
    auto bytes = base::from_hex(text);
    if (!bytes) return fail("bad hex");
    return base::ByteReader(*bytes).array<N>();
}
template std::expected<std::array<std::uint8_t, 32>, std::string> decode_hex_array<32>(std::string_view);
template std::expected<std::array<std::uint8_t, 64>, std::string> decode_hex_array<64>(std::string_view);

template <std::size_t N>
std::expected<std::array<std::uint8_t, N>, std::string> decode_hex_exactly(std::string_view text) {
    if (text.size() % 2 != 0) return fail("hex length must be even");
    auto bytes = base::from_hex(text);
    if (!bytes) return fail("bad hex digit");
    if (bytes->size() != N)
        return fail(fmt::format("hex field must decode to {} bytes, got {}", N, bytes->size()));
    return base::ByteReader(*bytes).array<N>();
}
template std::expected<std::array<std::uint8_t, 32>, std::string> decode_hex_exactly<32>(std::string_view);
template std::expected<std::array<std::uint8_t, 64>, std::string> decode_hex_exactly<64>(std::string_view);

std::expected<void, std::string> check_signature_freshness(std::uint64_t timestamp_us, std::uint64_t now_us) {
    if (later(timestamp_us) < now_us) return fail("stale ZQ-RV1 signature timestamp");
    if (timestamp_us > later(now_us)) return fail("future ZQ-RV1 signature timestamp");
    return {};
}

}  // namespace quillomar::protocol
