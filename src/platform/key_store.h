#pragma once

#include <cstddef>
#include <cstdint>

/// The key store of the app shell: P-256 keys that leave it only as blobs that no other machine can use. The
/// shell exports these functions, and the client library finds them by name in its own process.
///
/// A call that succeeds allocates what it gives; the caller releases it with zq_se_free alone.
extern "C" {

enum KeyStoreStatus : std::int32_t {
    kKeyStoreSuccess = 0,
    kKeyStoreUnavailable = 1,
    kKeyStoreBadArguments = 2,
    kKeyStoreCancelled = 3,  ///< by the user, who was asked
    kKeyStoreFailed = 4,
};

/// Success when there is a key store.
std::int32_t zq_se_available();
std::int32_t zq_se_create(std::int32_t require_user_presence, std::uint8_t** key, std::size_t* key_length,
                          std::uint8_t** public_key, std::size_t* public_key_length);
/// Public keys are uncompressed points of 65 bytes.
std::int32_t zq_se_public(const std::uint8_t* key, std::size_t key_length, std::uint8_t** public_key,
                          std::size_t* public_key_length);
/// The raw secret of 32 bytes that the key shares with the peer's.
std::int32_t zq_se_ecdh(const std::uint8_t* key, std::size_t key_length, const std::uint8_t* peer_key,
                        std::size_t peer_key_length, std::uint8_t** secret, std::size_t* secret_length);
/// Wipes a buffer before it releases it.
void zq_se_free(std::uint8_t* buffer, std::size_t length);

}  // extern "C"
