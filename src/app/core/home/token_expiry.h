#pragma once

#include "app/core/account/account_session_manager.h"
#include "base/rfc3339.h"

namespace quillomar::app {

/// Returns true if an access token expires within 30 seconds. Returns false if it has no readable expiry
/// time; the service checks it anyway.
bool is_token_near_expiry(std::string_view access_token, base::UtcTime now);

/// Returns the signed-in user's session. Renews its tokens first if they are about to expire.
QFuture<ApiResult<bridge::AccountSession>> session_with_fresh_token(AccountSessionManager& account);

}  // namespace quillomar::app
