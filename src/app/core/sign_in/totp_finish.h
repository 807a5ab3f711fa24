#pragma once

#include <expected>
#include <string>
#include <variant>

#include "app/core/account/api_error.h"
#include "app/core/common/localized_text.h"
#include "base/http.h"
#include "client/bridge/account_records.h"

/// The last step of a sign-in, which exchanges a code for a session.
namespace quillomar::app {

/// The reason why exchanging the code has failed.
struct TotpFinishError {
    enum class Kind {
        InvalidCode,
        NeedsRebind,
        TotpLocked,
        AccountLocked,
        SessionInvalidated,
        TokenExpired,
        ClientVersionUnsupported,
        RecoveryEnded,
        RecoveryFallbackLocked,
        RateLimited,
        Rejected,
        Network,
        InvalidServerResponse,
    };
    Kind kind{};
    std::string detail = {};
    bool operator==(const TotpFinishError&) const = default;
};
LocalizedText totp_finish_error_text(const TotpFinishError& error);

/// The account needs a passkey before the user can sign in.
struct PasskeySetupRequired {
    std::string setup_token;
};
using TotpFinishResult = std::variant<client::bridge::AccountSession, PasskeySetupRequired>;

std::expected<TotpFinishResult, TotpFinishError> read_totp_finish(const ApiResult<base::HttpReply>& reply);

}  // namespace quillomar::app
