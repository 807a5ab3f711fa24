#pragma once

#include "platform/key_store.h"

namespace quillomar::shell {

/// The protection of the keys in this key store.
enum class KeyGuard {
    /// Encrypted with a secret file of the user; any program that can read that file and the key's blob has
    /// the key.
    SecretFile,
    Hardware,
};
/// All texts about the protection of keys are based on this value.
KeyGuard key_guard();

/// Logs at startup where keys are stored: this key store uses no hardware, but encrypts them with a secret
/// file of the user.
void log_key_protection();

}  // namespace quillomar::shell
