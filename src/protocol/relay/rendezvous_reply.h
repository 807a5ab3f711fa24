#pragma once

#include <vector>

#include "crypto/identifiers.h"
#include "protocol/relay/relay_fields.h"

/// A relay's answer to a rendezvous request for a host that is registered there: one signed line of text.
namespace quillomar::protocol {

/// The paths on which the host can be reached.
struct RelayOffer {
    base::SocketAddress addr;  ///< address of the relay
    std::string region;
    std::optional<base::SocketAddress> host_addr;
    std::optional<base::SocketAddress> client_addr;
    std::optional<base::SocketAddress> lan_addr;
    bool force_relay = false;
    std::optional<base::SocketAddress> relay_tcp_addr;
    bool tcp_relay = false;
    bool udp_relay = false;  ///< present only together with tcp_relay, like udp_punch
    bool udp_punch = false;
    DEBUG_FIELDS(RelayOffer, addr, region, host_addr, client_addr, lan_addr, force_relay, relay_tcp_addr,
                 tcp_relay, udp_relay, udp_punch)
};

/// Binds a signed reply to one request. Used with rv=2.
struct RendezvousV2Binding {
    Nonce32 client_request_nonce{};
    crypto::HostIdDigest host_digest{};
};

/// The last two numbers in the signed data.
struct ReplyStamp {
    std::uint64_t nonce = 0;
    std::uint64_t timestamp_us = 0;
};

Bytes pop_rendezvous_reply_preimage(const RelayOffer& offer,
                                    const std::optional<RendezvousV2Binding>& binding,
                                    const ReplyStamp& stamp);

/// Builds a signed reply. If `source_cookie` is set, the controller must repeat its request with it.
std::string build_rv1_relay_reply(RelayOffer offer, const crypto::Secret32& signing_key, std::uint64_t now_us,
                                  const std::optional<std::string>& source_cookie,
                                  const std::optional<RendezvousV2Binding>& binding);

/// A parsed reply that hasn't been verified yet.
struct ParsedRendezvousReply {
    RelayOffer offer;
    std::optional<std::uint64_t> nonce;
    std::optional<std::uint64_t> timestamp_us;
    std::optional<crypto::Signature> signature;
    std::optional<std::string> source_cookie;
    std::optional<std::string> rv;
    std::vector<std::string> client_request_nonces;
    std::vector<std::string> modes;
    bool duplicate = false;  ///< true if any other key is repeated
};
std::expected<ParsedRendezvousReply, std::string> parse_rendezvous_reply_parts(ByteView datagram);

/// The data that the controller needs to verify a reply.
struct RendezvousExpectation {
    crypto::Ed25519PublicKey pop_key{};
    std::uint64_t now_us = 0;
    std::optional<RendezvousV2Binding> binding;  ///< set for rv=2
    /// True if the host is registered in another region; checked only for rv=2.
    bool known_federated = false;
};
/// Verifies everything except replays.
std::expected<void, std::string> verify_rendezvous_reply(const ParsedRendezvousReply& reply,
                                                         const RendezvousExpectation& expected);

}  // namespace quillomar::protocol
