#pragma once

#include <string_view>

#include "app/core/common/localized_text.h"
#include "app/shell/key_store.h"

/// Texts about how this computer protects its controller key. Users rely on them when they decide which
/// devices to trust, so the texts depend only on what the key store reports.
namespace quillomar::app {

struct KeyStorageTexts {
    Text badge;    ///< one to three words
    Text storage;  ///< where the key is stored
    Text protection;
    Text after_failure;  ///< what to do if no key could be created
};
const KeyStorageTexts& key_storage_texts(shell::KeyGuard guard = shell::key_guard());

/// Returns the reason why controller functions are unavailable. `reason` is a code of the client library.
LocalizedText controller_hardware_reason_text(std::string_view reason,
                                              shell::KeyGuard guard = shell::key_guard());

}  // namespace quillomar::app
