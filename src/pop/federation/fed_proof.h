#pragma once

#include "protocol/relay/relay_attach.h"

namespace quillomar::pop {

/// The data that a controller signs to connect to a host in another region: its own attempt, and the answer
/// of the host's home relay. Both relays verify the signature.
struct FedProofTerms {
    std::uint64_t connection_id = 0;
    std::string host_id;
    crypto::Ed25519PublicKey controller_public_key{};
    protocol::Nonce32 candidate_nonce{};
    std::string home_region;
    base::SocketAddress home_relay_addr;
    protocol::Nonce32 challenge{};
};

inline bool verify_fed_proof(const FedProofTerms& terms, const crypto::Signature& proof) {
    protocol::TcpClientAuthorization authorization;
    authorization.controller_public_key = terms.controller_public_key;
    authorization.candidate_nonce = terms.candidate_nonce;
    authorization.challenge_nonce = terms.challenge;
    const Bytes preimage = protocol::tcp_client_candidate_authz_preimage_v2(
        {terms.connection_id, terms.host_id, "client", terms.home_region, terms.home_relay_addr},
        authorization);
    return crypto::default_suite().ed25519_verify(terms.controller_public_key, preimage, proof).has_value();
}

}  // namespace quillomar::pop
