#pragma once

#include <string_view>

#include "app/core/common/words.h"
#include "app/shell/key_store.h"

/// What people read of how this computer keeps its controller key. They decide by it whom they trust, so it
/// follows from what the key store says of itself, and from nothing else.
namespace quillomar::app {

struct KeyStorageTexts {
    Text seal;     ///< in a word or three
    Text storage;  ///< where the key lies
    Text protection;
    Text after_failure;  ///< what to do when no key could be made
};
const KeyStorageTexts& key_storage_texts(shell::KeyGuard guard = shell::key_guard());

/// Why controller functions are off, by the reason that the client library gives.
Words controller_hardware_reason_text(std::string_view reason, shell::KeyGuard guard = shell::key_guard());

}  // namespace quillomar::app
