#pragma once

#include <expected>
#include <span>

#include "crypto/suite.h"

/// ML-KEM-768 (FIPS 203). The caller supplies the random numbers. Runs in constant time wherever secrets are
/// involved.
namespace quillomar::crypto::mlkem768 {

/// Derives a key pair from the seeds d and z.
MlKemKeyPair keygen(std::span<const std::uint8_t, 32> d, std::span<const std::uint8_t, 32> z);

/// Returns KemFailure if a coefficient of the key isn't reduced.
std::expected<MlKemEncapsulation, CryptoError> encapsulate(const MlKemPublicKey& peer,
                                                           std::span<const std::uint8_t, 32> m);

Secret32 decapsulate(const MlKemSecretKey& own, const MlKemCiphertext& ciphertext);

}  // namespace quillomar::crypto::mlkem768
