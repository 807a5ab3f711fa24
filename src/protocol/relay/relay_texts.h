#pragma once

#include <map>
#include <span>
#include <vector>

#include "protocol/relay/relay_fields.h"

/// What the text messages of the relays have in common: one line of tokens, most of them key=value.
namespace quillomar::protocol {

/// Of a key that comes twice, the last value. The views point into the message.
struct KeyValues {
    std::map<std::string_view, std::string_view> values;
    std::vector<std::string_view> repeated;     ///< the keys that come more than once
    std::optional<std::string_view> malformed;  ///< the first token without "="

    std::optional<std::string_view> get(std::string_view key) const;
    bool repeats(std::string_view key) const;
    /// Every token is a key=value, and no key comes twice.
    bool strict() const { return repeated.empty() && !malformed; }
};
KeyValues read_key_values(std::span<const std::string_view> tokens);

/// A whole number, if the key is there and has one.
std::optional<std::uint64_t> number_of(const KeyValues& fields, std::string_view key);
/// The value of a key, or "missing <key>".
std::expected<std::string_view, std::string> require_field(const KeyValues& fields, std::string_view key);

/// The fields of a reply "ZQ-RV1 <kind> ..." that a relay signed.
std::expected<KeyValues, std::string> fed_reply_kv(ByteView datagram, std::string_view kind);

/// A connection id as log lines and messages write it.
std::string cid_text(std::uint64_t connection_id);
/// The same read back, with or without its "0x".
std::optional<std::uint64_t> parse_fed_cid(std::string_view text);

/// Exactly N bytes, or "bad hex length" or "bad hex".
template <std::size_t N>
std::expected<std::array<std::uint8_t, N>, std::string> decode_hex_array(std::string_view text);

/// The same for what relays tell each other, which says more precisely what is wrong.
template <std::size_t N>
std::expected<std::array<std::uint8_t, N>, std::string> decode_hex_exactly(std::string_view text);

/// Signed replies count for 300 s before and after their time.
std::expected<void, std::string> check_signature_freshness(std::uint64_t timestamp_us, std::uint64_t now_us);

}  // namespace quillomar::protocol
