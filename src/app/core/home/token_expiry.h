#pragma once

#include "app/core/account/account_session_manager.h"
#include "base/rfc3339.h"

namespace quillomar::app {

/// True when an access token ends within 30 seconds. One that doesn't tell counts as good: the service knows.
bool is_token_near_expiry(std::string_view access_token, base::UtcTime now);

/// The session of whoever is signed in, with new tokens if the old ones end soon.
QFuture<ApiResult<bridge::AccountSession>> session_with_fresh_token(AccountSessionManager& account);

}  // namespace quillomar::app
