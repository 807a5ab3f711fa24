#pragma once

#include <cstdint>
#include <string>
#include <variant>

#include "base/debug_form.h"
#include "protocol/error.h"

/// The reasons why a relay rejects a message, as they appear in its log.
namespace quillomar::protocol {

/// The reason why a registration, keepalive, attach or echo is invalid. text() adds the same introduction to
/// all of them.
struct RelayDecodeError {
    std::string detail;

    std::string text() const { return "invalid relay registration v2: " + detail; }
    static constexpr std::string_view debug_name = "RelayRegistrationParseError";
    auto debug_payload() const { return std::tie(detail); }
    bool operator==(const RelayDecodeError&) const = default;
};

/// Errors of messages of version 5, which don't distinguish between fields.
enum class RegistrationV5Error { NotV5, Malformed };

enum class PolicyDenyReason { CrossTenant, GrantInvalid, QuotaExceeded, ResidencyDenied, Other };

/// The reasons why a datagram isn't forwarded.
namespace relay_error {
struct PacketTooShort {
    std::size_t actual;
    DEBUG_FIELDS(PacketTooShort, actual)
};
struct Protocol {
    ProtocolError error;
    DEBUG_PAYLOAD(Protocol, error)
};
struct UnknownConnection {
    std::uint64_t connection_id;
    DEBUG_FIELDS(UnknownConnection, connection_id)
};
struct NoLiveHostEndpoint {
    std::uint64_t connection_id;
    DEBUG_FIELDS(NoLiveHostEndpoint, connection_id)
};
struct PolicyDenied {
    PolicyDenyReason reason;
    DEBUG_FIELDS(PolicyDenied, reason)
};
}  // namespace relay_error

using RelayError =
    std::variant<relay_error::PacketTooShort, relay_error::Protocol, relay_error::UnknownConnection,
                 relay_error::NoLiveHostEndpoint, relay_error::PolicyDenied>;

/// The reasons why the two TCP connections of a session aren't joined.
enum class BridgeRefusal { NotAuthorized, EpochChanged };

}  // namespace quillomar::protocol
