#pragma once

#include "client/keys/controller_key_custody.h"
#include "client/keys/sealed_seed.h"
#include "client/keys/signing_sessions.h"

namespace quillomar::client {

/// A controller key as it is stored: what is known about it, and its seed, sealed.
struct StoredControllerKey {
    LocalControllerKeyRecord record;
    Bytes sealed_blob;
};

/// A new key for an account. The label becomes part of its id.
std::expected<StoredControllerKey, transport::ControllerKeyCustodyError> generate_controller_key(
    const std::string& account_id, std::string_view label);

/// The same key, sealed anew under a new key of the key store.
std::expected<StoredControllerKey, transport::ControllerKeyCustodyError>
migrate_controller_key_to_session_custody(const StoredControllerKey& stored);

/// The stored key, for as long as this ticket is good. The seed is unsealed for each signature and wiped
/// after it.
std::expected<std::unique_ptr<ControllerKeyCustody>, transport::ControllerKeyCustodyError>
load_controller_key_for_session(const StoredControllerKey& stored, std::uint64_t ticket,
                                SigningSessions& sessions = SigningSessions::of_process());

}  // namespace quillomar::client
