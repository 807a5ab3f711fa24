#pragma once

#include <openssl/evp.h>

#include <memory>

#include "crypto/suite.h"

namespace quillomar::crypto {

/// Computes the SHA-256 digest of data that arrives in several parts.
class Sha256 {
 public:
    Sha256();

    void update(ByteView bytes);
    /// Returns the digest. The object can't be used afterwards.
    Hash finish();

 private:
    struct Destroy {
        void operator()(EVP_MD_CTX* context) const { EVP_MD_CTX_free(context); }
    };
    std::unique_ptr<EVP_MD_CTX, Destroy> context_;
};

}  // namespace quillomar::crypto
