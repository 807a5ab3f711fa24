#pragma once

#include "canonical/public_key.h"
#include "transport/connection_signer.h"

namespace quillomar::client {

/// Whoever holds the controller key: the Ed25519 key by which hosts, relays and the account service know an
/// enrolled controller. It signs texts of known kinds only, so that none can be had under the name of
/// another.
class ControllerKeyCustody : public transport::ConnectionSigner {
 public:
    using Result = std::expected<crypto::Signature, transport::ControllerKeyCustodyError>;

    virtual const crypto::CanonicalPublicKey& canonical_pubkey_bytes() const = 0;
    /// The SHA-256 digest of the canonical key.
    crypto::Hash controller_pubkey_digest() const;
    crypto::Ed25519PublicKey public_key() const override;

    /// Signs a connection's handshake: anything but the proofs below.
    Result sign(ByteView preimage) const override;
    /// Signs a document under its domain.
    Result sign_document(std::string_view domain, ByteView body) const;
    /// Signs a controller's proof that it has its key: "ZQ-controller-pop-v1" and what follows.
    Result sign_r1_pop(ByteView proof) const;
    /// The same for a device: "ZQ-device-pop-v1" and what follows.
    Result sign_device_pop(ByteView proof) const;

 private:
    virtual Result sign_as_given(ByteView bytes) const = 0;
};

}  // namespace quillomar::client
