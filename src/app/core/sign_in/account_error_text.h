#pragma once

#include "app/core/common/localized_text.h"

namespace quillomar::client::bridge {
struct AccountErrorInfo;
}

namespace quillomar::app {

/// Returns the message for an account error during a sign-in.
LocalizedText account_error_text(const client::bridge::AccountErrorInfo& error);

/// Texts that several steps of a sign-in use.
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
