#pragma once

#include "app/core/common/words.h"

namespace quillomar::client::bridge {
struct AccountErrorInfo;
}

namespace quillomar::app {

/// What a person who signs in is told about an error of the account.
Words account_error_text(const client::bridge::AccountErrorInfo& error);

/// Texts that several steps of signing in say.
namespace sign_in_text {

extern const Text kInvalidMfa;
extern const Text kNeedsRebind;
extern const Text kAccountLocked;
extern const Text kRecoveryEnded;
extern const Text kRecoveryFallbackLocked;
extern const Text kTooManyTries;
extern const Text kAttemptExpired;

}  // namespace sign_in_text

}  // namespace quillomar::app
