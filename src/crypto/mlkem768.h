#pragma once

#include <expected>
#include <span>

#include "crypto/suite.h"

/// ML-KEM-768 (FIPS 203) with the randomness handed in. In constant time where a secret decides.
namespace quillomar::crypto::mlkem768 {

/// A key pair from the seeds d and z.
MlKemKeyPair keygen(std::span<const std::uint8_t, 32> d, std::span<const std::uint8_t, 32> z);

/// Fails with KemFailure when the key has coefficients that are not reduced.
std::expected<MlKemEncapsulation, CryptoError> encapsulate(const MlKemPublicKey& peer,
                                                           std::span<const std::uint8_t, 32> m);

Secret32 decapsulate(const MlKemSecretKey& own, const MlKemCiphertext& ciphertext);

}  // namespace quillomar::crypto::mlkem768
