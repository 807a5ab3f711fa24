#pragma once

#include "client/keys/key_store_key.h"

/// A content key encrypts stored data. It is stored as well, encrypted for a key of the key store, so that
/// only that key can decrypt it.
namespace quillomar::client {

std::expected<Bytes, transport::ControllerKeyCustodyError> wrap_content_key(
    const crypto::Secret32& content_key, ByteView recipient);
std::expected<crypto::LockedSecret, transport::ControllerKeyCustodyError> unwrap_content_key(
    ByteView wrapped, const KeyStoreKey& recipient);

}  // namespace quillomar::client
