#pragma once

#include "crypto/secret_buffer.h"
#include "crypto/suite.h"

/// AES-256-GCM, for data that the client stores encrypted on disk. The tag follows the ciphertext. Frames are
/// encrypted by CryptoSuite.
namespace quillomar::crypto {

Bytes aes_gcm_seal(const Secret32& key, const Nonce& nonce, ByteView associated, ByteView plaintext);
std::expected<SecretBuffer, CryptoError> aes_gcm_open(const Secret32& key, const Nonce& nonce,
                                                      ByteView associated, ByteView sealed);

}  // namespace quillomar::crypto
