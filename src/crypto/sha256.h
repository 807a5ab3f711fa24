#pragma once

#include <openssl/evp.h>

#include <memory>

#include "crypto/suite.h"

namespace quillomar::crypto {

/// The SHA-256 digest of data that comes in pieces.
class Sha256 {
 public:
    Sha256();

    void update(ByteView bytes);
    /// Ends it.
    Hash finish();

 private:
    struct Destroy {
        void operator()(EVP_MD_CTX* context) const { EVP_MD_CTX_free(context); }
    };
    std::unique_ptr<EVP_MD_CTX, Destroy> context_;
};

}  // namespace quillomar::crypto
