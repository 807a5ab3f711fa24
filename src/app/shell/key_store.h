#pragma once

#include "platform/key_store.h"

namespace quillomar::shell {

/// What keeps others from the keys that this key store gives out.
enum class KeyGuard {
    SecretFile,  ///< of the user's: whoever has it and the key's blob has the key
    Hardware,
};
/// All that people read of their keys' protection follows from this.
KeyGuard key_guard();

/// The line at start-up that says where keys are held: this key store is no hardware, it seals them under a
/// secret file of the user's.
void tell_how_keys_are_held();

}  // namespace quillomar::shell
