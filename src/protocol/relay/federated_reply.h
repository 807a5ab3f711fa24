#pragma once

#include "base/debug_form.h"
#include "protocol/relay/rendezvous_reply.h"

/// The answers of the relay in the controller's own region when the host is registered in another one: lines
/// of text, signed. Under rv=2 each is bound to the request. The readers check everything that the line
/// itself can show; whether it answers this attempt (connection id, candidate nonce, TCP required) is left to
/// the controller.
namespace quillomar::protocol {

/// What the reader of a signed line knows.
struct SignedLineCheck {
    crypto::Ed25519PublicKey pop_key{};
    std::uint64_t now_us = 0;
    std::optional<RendezvousV2Binding> binding;  ///< under rv=2
};

/// "Ask for the host by a federated request."
struct FederatedHint {
    std::uint64_t connection_id = 0;
    bool tcp_required = true;
    std::string region;  ///< where the host is registered
    DEBUG_FIELDS(FederatedHint, connection_id, tcp_required, region)
};
Bytes pop_fed_hint_reply_preimage(const FederatedHint& hint,
                                  const std::optional<RendezvousV2Binding>& binding, const ReplyStamp& stamp);
std::string build_federated_hint(const FederatedHint& hint, const crypto::Secret32& signing_key,
                                 std::uint64_t now_us, const std::optional<RendezvousV2Binding>& binding);
std::optional<FederatedHint> parse_federated_hint(ByteView datagram, const SignedLineCheck& check);

/// "Repeat the federated request with this cookie."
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

/// "The home relay agreed: attach here, with a proof for its challenge."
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
