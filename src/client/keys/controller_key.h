#pragma once

#include "client/keys/controller_key_custody.h"
#include "client/keys/sealed_seed.h"
#include "client/keys/signing_sessions.h"

namespace quillomar::client {

/// A controller key as it is stored: its public data and its encrypted seed.
struct StoredControllerKey {
    LocalControllerKeyRecord record;
    Bytes sealed_blob;
};

/// Creates a key for an account. The label becomes part of its id.
std::expected<StoredControllerKey, transport::ControllerKeyCustodyError> generate_controller_key(
    const std::string& account_id, std::string_view label);

/// Encrypts the same controller key again, with a new key of the key store.
std::expected<StoredControllerKey, transport::ControllerKeyCustodyError>
migrate_controller_key_to_session_custody(const StoredControllerKey& stored);

/// Loads the stored key, which can sign as long as the ticket is valid. The seed is decrypted for each
/// signature and wiped afterwards.
std::expected<std::unique_ptr<ControllerKeyCustody>, transport::ControllerKeyCustodyError>
load_controller_key_for_session(const StoredControllerKey& stored, std::uint64_t ticket,
                                SigningSessions& sessions = SigningSessions::instance());

}  // namespace quillomar::client
