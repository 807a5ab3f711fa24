#pragma once

#include "canonical/public_key.h"
#include "transport/connection_signer.h"

namespace quillomar::client {

/// Signs with the controller key: the Ed25519 key that identifies an enrolled controller to hosts, relays and
/// the account service. Only signs known kinds of messages, so that a signature for one purpose can't be used
/// for another.
class ControllerKeyCustody : public transport::ConnectionSigner {
 public:
    using Result = std::expected<crypto::Signature, transport::ControllerKeyCustodyError>;

    virtual const crypto::CanonicalPublicKey& canonical_pubkey_bytes() const = 0;
    /// Returns the SHA-256 digest of the canonical key.
    crypto::Hash controller_pubkey_digest() const;
    crypto::Ed25519PublicKey public_key() const override;

    /// Signs the handshake of a connection. Rejects messages that could be one of the proofs below.
    Result sign(ByteView preimage) const override;
    /// Signs a document, together with its domain.
    Result sign_document(std::string_view domain, ByteView body) const;
    /// Signs the proof that a controller has its key. The proof starts with "ZQ-controller-pop-v1".
    Result sign_r1_pop(ByteView proof) const;
    /// Signs the proof that a device has its key. The proof starts with "ZQ-device-pop-v1".
    Result sign_device_pop(ByteView proof) const;

 private:
    virtual Result sign_as_given(ByteView bytes) const = 0;
};

}  // namespace quillomar::client
