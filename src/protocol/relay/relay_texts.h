#pragma once

#include <map>
#include <span>
#include <vector>

#include "protocol/relay/relay_fields.h"

/// Parsing of the relays' text messages: one line of tokens, most of them key=value.
namespace quillomar::protocol {

/// The parsed keys and values. If a key is repeated, the last value applies. The views point into the
/// message.
struct KeyValues {
    std::map<std::string_view, std::string_view> values;
    std::vector<std::string_view> repeated;     ///< keys that occur several times
    std::optional<std::string_view> malformed;  ///< first token without "="

    std::optional<std::string_view> get(std::string_view key) const;
    bool repeats(std::string_view key) const;
    /// Returns true if all tokens are key=value pairs and no key is repeated.
    bool strict() const { return repeated.empty() && !malformed; }
};
KeyValues read_key_values(std::span<const std::string_view> tokens);

/// Returns the value as a number, or std::nullopt if the key is missing or its value isn't a number.
std::optional<std::uint64_t> number_of(const KeyValues& fields, std::string_view key);
/// Returns the value of a key, or the error "missing <key>".
std::expected<std::string_view, std::string> require_field(const KeyValues& fields, std::string_view key);

/// Parses the fields of a signed reply "ZQ-RV1 <kind> ...".
std::expected<KeyValues, std::string> fed_reply_kv(ByteView datagram, std::string_view kind);

/// Returns a connection id in the format of logs and messages.
std::string cid_text(std::uint64_t connection_id);
/// Parses a connection id with or without "0x".
std::optional<std::uint64_t> parse_fed_cid(std::string_view text);

/// Decodes exactly N bytes. The errors are "bad hex length" and "bad hex".
template <std::size_t N>
std::expected<std::array<std::uint8_t, N>, std::string> decode_hex_array(std::string_view text);

/// Like decode_hex_array(), but with more precise errors, for messages between relays.
template <std::size_t N>
std::expected<std::array<std::uint8_t, N>, std::string> decode_hex_exactly(std::string_view text);

/// Checks that a signed reply isn't more than 300 seconds older or newer than the current time.
std::expected<void, std::string> check_signature_freshness(std::uint64_t timestamp_us, std::uint64_t now_us);

}  // namespace quillomar::protocol
