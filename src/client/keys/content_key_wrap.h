#pragma once

#include "client/keys/secure_enclave_key.h"

/// A content key encrypts what is stored, and is stored itself, wrapped to a key of the key store: only who
/// can use that key gets it back.
namespace quillomar::client {

std::expected<Bytes, transport::ControllerKeyCustodyError> wrap_content_key(
    const crypto::Secret32& content_key, ByteView recipient);
std::expected<crypto::LockedSecret, transport::ControllerKeyCustodyError> unwrap_content_key(
    ByteView wrapped, const SecureEnclaveKey& recipient);

}  // namespace quillomar::client
