#pragma once

#include "app/core/account/api_error.h"
#include "app/core/common/localized_text.h"

namespace quillomar::app {

inline constexpr Text kSessionExpired{u"Your session has expired. Please sign in again.",
                                      u"登录已过期，请重新登录。", u"登入已過期，請重新登入。"};
inline constexpr Text kServiceSilent{
    u"The account service can't be reached. Check your network and this computer's date and time, then try again.",
    u"无法连接账号服务。请检查网络以及本机的日期和时间，然后重试。",
    u"無法連線到帳號服務。請檢查網路以及本機的日期和時間，然後再試一次。"};
inline constexpr Text kServiceFailed{u"The account service couldn't do that. Please try again later.",
                                     u"账号服务未能完成此操作，请稍后重试。",
                                     u"帳號服務未能完成此操作，請稍後再試。"};

/// Returns the message for a failed request whose error code has no specific text. The code is only logged.
LocalizedText service_error_text(const AccountApiError& error);

}  // namespace quillomar::app
