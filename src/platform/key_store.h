#pragma once

#include <cstddef>
#include <cstdint>

/// Access to the app's key store, with P-256 keys. Keys leave the store only as encrypted blobs that no other
/// computer can use. The app exports these functions, and the client library finds them by name in its own
/// process.
///
/// Functions that succeed allocate the buffers that they return. The caller must release them with
/// zq_se_free().
extern "C" {

enum KeyStoreStatus : std::int32_t {
    kKeyStoreSuccess = 0,
    kKeyStoreUnavailable = 1,
    kKeyStoreBadArguments = 2,
    kKeyStoreCancelled = 3,  ///< by the user, in the system's dialog
    kKeyStoreFailed = 4,
};

/// Returns kKeyStoreSuccess if there is a key store.
std::int32_t zq_se_available();
std::int32_t zq_se_create(std::int32_t require_user_presence, std::uint8_t** key, std::size_t* key_length,
                          std::uint8_t** public_key, std::size_t* public_key_length);
/// Returns the public key as an uncompressed point of 65 bytes.
std::int32_t zq_se_public(const std::uint8_t* key, std::size_t key_length, std::uint8_t** public_key,
                          std::size_t* public_key_length);
/// Returns the shared secret of this key and the peer's public key: 32 bytes, without key derivation.
std::int32_t zq_se_ecdh(const std::uint8_t* key, std::size_t key_length, const std::uint8_t* peer_key,
                        std::size_t peer_key_length, std::uint8_t** secret, std::size_t* secret_length);
/// Overwrites the buffer with zeros and releases it.
void zq_se_free(std::uint8_t* buffer, std::size_t length);

}  // extern "C"
