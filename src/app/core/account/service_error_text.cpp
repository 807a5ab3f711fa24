#include "app/core/account/service_error_text.h"

namespace quillomar::app {

LocalizedText service_error_text(const AccountApiError& error) {
    if (error.session_ended() || is_token_expiry_code(error.error)) return kSessionExpired;
    const bool silent = error.kind == AccountApiError::Kind::NotSent || error.error == "network_timeout" ||
                        error.error == "network";
    return silent ? kServiceSilent : kServiceFailed;
}

}  // namespace quillomar::app
