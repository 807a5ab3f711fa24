#pragma once

#include <span>

#include "crypto/suite.h"

namespace quillomar::canonical {

/// Returns the bytes that are signed for a document: the domain (the name of its schema), a zero byte, and
/// the document.
Bytes signed_message(std::string_view domain, ByteView body);

/// Returns the first key that has signed the document, or nullptr if none of them has.
const crypto::Ed25519PublicKey* find_signer(std::span<const crypto::Ed25519PublicKey> keys,
                                            std::string_view domain, ByteView body,
                                            const crypto::Signature& signature);

inline bool is_signed_by(const crypto::Ed25519PublicKey& key, std::string_view domain, ByteView body,
                         const crypto::Signature& signature) {
    return find_signer({&key, 1}, domain, body, signature) != nullptr;
}

}  // namespace quillomar::canonical
