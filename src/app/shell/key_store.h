#pragma once

#include "platform/key_store.h"

namespace quillomar::shell {

/// The line at start-up that says where keys are held: this key store is no hardware, it seals them under a
/// secret file of the user's.
void tell_how_keys_are_held();

}  // namespace quillomar::shell
