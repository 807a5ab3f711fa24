#include "crypto/sha256.h"

#include <openssl/crypto.h>

#include "base/end_process.h"

namespace quillomar::crypto {
namespace {

// By default, OpenSSL frees its memory when the process ends. A thread that still computes a digest then, for
// example because it waits for a slow disk, would crash.
const int kept_until_the_end = OPENSSL_init_crypto(OPENSSL_INIT_NO_ATEXIT, nullptr);

void must(bool done) {
    if (!done) base::end_process("SHA-256 failed");
}

}  // namespace

Sha256::Sha256() : context_(EVP_MD_CTX_new()) {
    must(context_ != nullptr && EVP_DigestInit_ex(context_.get(), EVP_sha256(), nullptr) == 1);
}

void Sha256::update(ByteView bytes) {
    must(EVP_DigestUpdate(context_.get(), bytes.data(), bytes.size()) == 1);
}

Hash Sha256::finish() {
    Hash digest;
    must(EVP_DigestFinal_ex(context_.get(), digest.data(), nullptr) == 1);
    return digest;
}

}  // namespace quillomar::crypto
