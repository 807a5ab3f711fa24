#pragma once

#include <string>

#include "base/result.h"
#include "crypto/locked_secret.h"
#include "crypto/p256.h"
#include "transport/connection_signer.h"

namespace quillomar::client {

/// Availability of the key store, which controller keys require.
struct ControllerHardwareStatus {
    bool available = false;
    std::string reason;   ///< "available", "apple_no_secure_enclave", "check_failed"
    std::string backend;  ///< empty if no key store is available
    std::string detail;

    bool operator==(const ControllerHardwareStatus&) const = default;
};
ControllerHardwareStatus controller_hardware_availability();

/// A P-256 key in the key store of the app shell. It encrypts the seed of a controller key. The shell's
/// functions are looked up by name for each call.
class KeyStoreKey {
 public:
    using Error = transport::ControllerKeyCustodyError;
    static constexpr std::string_view kBackend = "macos_secure_enclave_sealed";

    static std::expected<KeyStoreKey, Error> create();
    /// Loads the key from its blob. Returns an error if `reference` names a different key.
    static std::expected<KeyStoreKey, Error> load(const std::string& reference, Bytes blob);

    /// Returns the form in which the key store keeps the key.
    const Bytes& blob() const { return blob_; }
    /// Returns "zq-se-datarep-sha256:" followed by the digest of the blob.
    const std::string& reference() const { return reference_; }
    const crypto::P256PublicKey& public_key() const { return public_key_; }

    /// Returns an error if the key store no longer has this key.
    Outcome<Error> verify() const;
    /// Returns the shared secret with the peer's public key (ECDH). May ask the user for confirmation.
    std::expected<crypto::LockedSecret, Error> agree(ByteView peer) const;

 private:
    KeyStoreKey(Bytes blob, std::string reference, const crypto::P256PublicKey& public_key)
        : blob_(std::move(blob)), reference_(std::move(reference)), public_key_(public_key) {}

    Bytes blob_;
    std::string reference_;
    crypto::P256PublicKey public_key_;
};

/// Moves a secret into locked memory.
std::expected<crypto::LockedSecret, transport::ControllerKeyCustodyError> lock_secret(
    crypto::Secret32 secret);

}  // namespace quillomar::client
