#pragma once

#include "client/keys/controller_key_custody.h"

namespace quillomar::testing {

/// A controller key in memory, without a key store.
class InMemoryControllerKey : public client::ControllerKeyCustody {
 public:
    explicit InMemoryControllerKey(const crypto::Secret32& seed)
        : seed_(seed),
          canonical_(
              canonical::canonical_pubkey_bytes(canonical::kEd25519Algorithm,
                                                crypto::default_suite().ed25519_public_from_secret(seed))
                  .value()) {}

    const crypto::CanonicalPublicKey& canonical_pubkey_bytes() const override { return canonical_; }

 private:
    Result sign_as_given(ByteView bytes) const override {
        return crypto::default_suite().ed25519_sign(seed_, bytes);
    }

    crypto::Secret32 seed_;
    crypto::CanonicalPublicKey canonical_;
};

}  // namespace quillomar::testing
