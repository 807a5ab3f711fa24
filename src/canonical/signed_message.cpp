/*
 * Builds the message that signatures cover and finds which of several keys verifies a signature
 * over it.
 */
#include "canonical/signed_message.h"

namespace quillomar::canonical {

Bytes signed_message(std::string_view domain, ByteView body) {
    Bytes message;
    message.reserve(domain.size() + 1 + body.size());
    // The zero byte marks where a domain without zero bytes ends: "ab" with the body "c" can't
    // give the same message as "a" with "bc".
    base::ByteWriter(message).text(domain).u8(0).bytes(body);
    return message;
}

const crypto::Ed25519PublicKey* find_signer(std::span<const crypto::Ed25519PublicKey> keys,
                                            std::string_view domain, ByteView body,
                                            const crypto::Signature& signature) {
    Bytes message = signed_message(domain, body);
    for (const crypto::Ed25519PublicKey& key : keys) {
        // The result points into the caller's span, so it is usable only as long as those keys
        // exist.
        if (crypto::default_suite().ed25519_verify(key, message, signature)) return &key;
    }
    return nullptr;
}

}  // namespace quillomar::canonical
