#pragma once

#include "host/trust/testing/account.h"
#include "protocol/frame.h"
#include "protocol/handshake/handshake_records.h"

namespace quillomar::testing {

/// Creates a ClientHello. For a first one, `cookie` is empty. All bytes of the candidate nonce are set to
/// `nonce`.
inline protocol::Frame client_hello(std::uint64_t connection_id, const KeyHolder& controller,
                                    std::uint8_t nonce, ByteView cookie) {
    protocol::CandidateNonce candidate{};
    candidate.fill(nonce);
    const crypto::X25519PublicKey public_key{9};
    const auto signature =
        controller.sign(protocol::client_hello_signature_preimage_v3(candidate, public_key, cookie));
    protocol::Frame frame;
    frame.connection_id = connection_id;
    frame.payload_type = protocol::PayloadType::HsClientHello;
    frame.payload = protocol::build_client_hello_v3(candidate, public_key, cookie, signature).value();
    return frame;
}

}  // namespace quillomar::testing
