#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "base/debug_form.h"
#include "crypto/suite.h"

namespace quillomar::protocol {

/// The addresses and the key of a relay, as controllers and hosts know them. Fields ending in `_literal`
/// contain an IP address instead of a host name. `extra_addr`, `level_a` and `level_b` are part of the
/// format, but unused.
struct PopEndpoint {
    std::string region;
    std::string udp_addr;  ///< host name and port
    std::string udp_addr_literal;
    std::vector<std::string> capabilities;
    std::string tcp_addr;  ///< for NAT probes, which use UDP in spite of the name
    std::optional<std::string> secondary_addr_literal;  ///< for sessions over TCP
    std::optional<std::string> extra_addr;
    std::optional<std::string> ed25519_pubkey;  ///< 64 lower-case hexadecimal digits
    bool enabled = false;
    std::uint8_t level_a = 0;
    std::uint8_t level_b = 0;
    DEBUG_FIELDS(PopEndpoint, region, udp_addr, udp_addr_literal, capabilities, tcp_addr,
                 secondary_addr_literal, extra_addr, ed25519_pubkey, enabled, level_a, level_b)

    /// Returns the key with which the relay signs its replies, or std::nullopt if it is missing or malformed.
    std::optional<crypto::Ed25519PublicKey> ed25519_pubkey_bytes() const;
};

/// The relays that a program may use. `format_number` is unused.
struct PopDirectoryPayload {
    std::string issued_at;  ///< RFC 3339 in UTC, without fractions of a second
    std::string expires_at;
    std::vector<PopEndpoint> entries;
    std::uint64_t revision = 0;
    std::uint32_t format_number = 0;
    DEBUG_FIELDS(PopDirectoryPayload, issued_at, expires_at, entries, revision, format_number)

    /// Returns the first relay with exactly this region, or nullptr.
    const PopEndpoint* find_region(std::string_view region) const;
};

namespace pop_directory_error {
struct Json {
    std::string error;
    DEBUG_PAYLOAD(Json, error)
};
struct BadSignatureLength {
    std::size_t actual;
    DEBUG_FIELDS(BadSignatureLength, actual)
};
}  // namespace pop_directory_error
using PopDirectoryError = std::variant<pop_directory_error::Json, pop_directory_error::BadSignatureLength>;

}  // namespace quillomar::protocol
