#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "base/debug_form.h"
#include "crypto/suite.h"

namespace quillomar::protocol {

/// One relay, as controllers and hosts know it.
struct PopEndpoint {
    std::string region;
    std::string udp_addr;  ///< host name and port; the literals are the same with an IP address
    std::string udp_addr_literal;
    std::vector<std::string> capabilities;
    std::string tcp_addr;
    std::optional<std::string> secondary_addr_literal;
    std::optional<std::string> extra_addr;
    std::optional<std::string> ed25519_pubkey;  ///< 64 lower-case hexadecimal digits
    bool enabled = false;
    std::uint8_t level_a = 0;
    std::uint8_t level_b = 0;
    DEBUG_FIELDS(PopEndpoint, region, udp_addr, udp_addr_literal, capabilities, tcp_addr,
                 secondary_addr_literal, extra_addr, ed25519_pubkey, enabled, level_a, level_b)

    /// The key that the relay signs its replies with; nothing when it is missing or not written as above.
    std::optional<crypto::Ed25519PublicKey> ed25519_pubkey_bytes() const;
};

/// The relays that a program may use.
struct PopDirectoryPayload {
    std::string issued_at;  ///< RFC 3339, to the second, UTC
    std::string expires_at;
    std::vector<PopEndpoint> entries;
    std::uint64_t revision = 0;
    std::uint32_t format_number = 0;
    DEBUG_FIELDS(PopDirectoryPayload, issued_at, expires_at, entries, revision, format_number)

    /// The first relay of exactly this region.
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
