#pragma once

#include "base/debug_form.h"
#include "protocol/relay/rendezvous_reply.h"

/// The answers of the relay in the controller's region if the host is registered in another region: signed
/// lines of text. With rv=2, each answer is bound to its request. The parsers check everything that the line
/// itself contains. The controller checks whether the line answers its current attempt (connection id,
/// candidate nonce, TCP required).
namespace quillomar::protocol {

/// The data that is needed to verify a signed line.
struct SignedLineCheck {
    crypto::Ed25519PublicKey pop_key{};
    std::uint64_t now_us = 0;
    std::optional<RendezvousV2Binding> binding;  ///< set for rv=2
};

/// Instructs the controller to repeat its request as a federated one.
struct FederatedHint {
    std::uint64_t connection_id = 0;
    bool tcp_required = true;
    std::string region;  ///< region where the host is registered
    DEBUG_FIELDS(FederatedHint, connection_id, tcp_required, region)
};
Bytes pop_fed_hint_reply_preimage(const FederatedHint& hint,
                                  const std::optional<RendezvousV2Binding>& binding, const ReplyStamp& stamp);
std::string build_federated_hint(const FederatedHint& hint, const crypto::Secret32& signing_key,
                                 std::uint64_t now_us, const std::optional<RendezvousV2Binding>& binding);
std::optional<FederatedHint> parse_federated_hint(ByteView datagram, const SignedLineCheck& check);

/// Instructs the controller to repeat its federated request with this cookie.
struct FedCookieReply {
    std::uint64_t connection_id = 0;
    std::array<std::uint8_t, 32> cookie{};
    DEBUG_FIELDS(FedCookieReply, connection_id, cookie)
};
Bytes pop_fed_cookie_reply_preimage(const FedCookieReply& reply,
                                    const std::optional<RendezvousV2Binding>& binding,
                                    const ReplyStamp& stamp);
std::string build_fed_cookie_reply(const FedCookieReply& reply, const crypto::Secret32& signing_key,
                                   std::uint64_t now_us, const std::optional<RendezvousV2Binding>& binding);
std::optional<FedCookieReply> parse_fed_cookie_reply(ByteView datagram, const SignedLineCheck& check);

/// Notifies the controller that the home relay has agreed, and that it can now attach with a proof for the
/// relay's challenge.
struct FederatedReply {
    std::uint64_t connection_id = 0;
    Nonce32 candidate_nonce{};
    std::string home_region;
    base::SocketAddress home_tcp_addr;
    base::SocketAddress entry_tcp_addr;
    Nonce32 home_challenge_nonce{};
    bool tcp_required = true;
    DEBUG_FIELDS(FederatedReply, connection_id, candidate_nonce, home_region, home_tcp_addr, entry_tcp_addr,
                 home_challenge_nonce, tcp_required)
};
std::expected<Bytes, std::string> pop_fed_reply_preimage(const FederatedReply& reply,
                                                         const std::optional<RendezvousV2Binding>& binding,
                                                         const ReplyStamp& stamp);
std::expected<std::string, std::string> build_fed_reply(const FederatedReply& reply,
                                                        const crypto::Secret32& signing_key,
                                                        std::uint64_t now_us,
                                                        const std::optional<RendezvousV2Binding>& binding);
std::expected<FederatedReply, std::string> parse_fed_reply(ByteView datagram, const SignedLineCheck& check);

}  // namespace quillomar::protocol
