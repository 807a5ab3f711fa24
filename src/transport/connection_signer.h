#pragma once

#include <expected>

#include "base/bytes.h"
#include "base/debug_form.h"
#include "crypto/suite.h"

namespace quillomar::transport {

/// The reasons why a controller key can't sign. The names are shown to the user and mapped to stable codes.
enum class ControllerKeyCustodyError {
    BackendUnavailable,
    AuthCanceled,
    BlobMissing,
    BlobCorrupt,
    PlatformKeyMissingOrInvalidated,
    ProvenanceMismatch,
    AlgorithmMismatch,
    DecryptAuthFailed,
    DigestMismatch,
    InvalidCanonicalPubkey,
    InsecureBackendDisabled,
    ProductionFallbackDisabled,
    MemoryLockFailed,
    SignFailed,
    SigningDomainRejected,
};

/// Creates the controller's Ed25519 signatures while it connects, either with the device's own key or with
/// the controller key, which is stored encrypted and may need the user's consent.
class ConnectionSigner {
 public:
    virtual ~ConnectionSigner() = default;
    virtual std::expected<crypto::Signature, ControllerKeyCustodyError> sign(ByteView preimage) const = 0;
    /// Returns the key that verifies the signatures.
    virtual crypto::Ed25519PublicKey public_key() const = 0;
};

/// Signs with the device's identity key. Never fails.
class DeviceKeySigner : public ConnectionSigner {
 public:
    explicit DeviceKeySigner(const crypto::Secret32& seed)
        : seed_(seed), public_key_(crypto::default_suite().ed25519_public_from_secret(seed)) {}

    std::expected<crypto::Signature, ControllerKeyCustodyError> sign(ByteView preimage) const override {
        return crypto::default_suite().ed25519_sign(seed_, preimage);
    }
    crypto::Ed25519PublicKey public_key() const override { return public_key_; }

 private:
    crypto::Secret32 seed_;
    crypto::Ed25519PublicKey public_key_;
};

}  // namespace quillomar::transport
