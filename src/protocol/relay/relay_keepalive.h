#pragma once

#include "crypto/suite.h"
#include "protocol/relay/relay_errors.h"
#include "protocol/relay/relay_fields.h"

/// Messages with which host and relay agree on the host's current address: the relay reports the address that
/// it sees, and the host repeats it in its keepalives.
namespace quillomar::protocol {

struct RelayKeepalive {
    std::uint64_t connection_id = 0;
    std::uint64_t timestamp_us = 0;
    std::string region;
    base::SocketAddress live_addr;
    std::string host_id;
    std::optional<base::SocketAddress> lan_addr;  ///< only in version 3
    crypto::Signature signature{};
    DEBUG_FIELDS(RelayKeepalive, connection_id, timestamp_us, region, live_addr, host_id, lan_addr, signature)
};
std::expected<Bytes, std::string> encode_keepalive_v3(const RelayKeepalive& keepalive);
std::expected<RelayKeepalive, RelayDecodeError> decode_keepalive_v3(ByteView payload);
/// Decodes version 2, which has no LAN address. Current hosts no longer send it.
std::expected<RelayKeepalive, RelayDecodeError> decode_keepalive_v2(ByteView payload);
Bytes live_addr_preimage_v3(const RelayKeepalive& keepalive);
Bytes live_addr_preimage_v2(const RelayKeepalive& keepalive);

struct ObservedAddrEcho {
    base::SocketAddress observed_addr;
    std::uint64_t connection_id = 0;
    std::string region;
    std::uint64_t nonce = 0;
    std::uint64_t timestamp_us = 0;
    crypto::Signature signature{};
    DEBUG_FIELDS(ObservedAddrEcho, observed_addr, connection_id, region, nonce, timestamp_us, signature)
};
std::expected<Bytes, std::string> encode_observed_addr_echo(const ObservedAddrEcho& echo);
std::expected<ObservedAddrEcho, RelayDecodeError> parse_observed_addr_echo(ByteView payload);
Bytes observed_addr_echo_preimage_v1(const ObservedAddrEcho& echo);

}  // namespace quillomar::protocol
