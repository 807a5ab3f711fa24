#pragma once

#include <string>
#include <variant>

#include "base/debug_form.h"
#include "base/result.h"

namespace quillomar::platform {

/// The reason why a notification wasn't shown.
namespace notice_error {

/// There is no desktop, or it doesn't support notifications.
struct NoNotificationCentre {
    DEBUG_NAME(NoNotificationCentre)
};
struct NoAnswer {
    DEBUG_NAME(NoAnswer)
};
struct Refused {
    int code;
    std::string reason;
    DEBUG_FIELDS(Refused, code, reason)
};

}  // namespace notice_error

using NoticeError =
    std::variant<notice_error::NoNotificationCentre, notice_error::NoAnswer, notice_error::Refused>;

/// Shows a notification. It replaces the previous one from this program. Blocks until the desktop has
/// accepted it, for 10 seconds or longer if the desktop doesn't respond.
Outcome<NoticeError> post_notice(const std::string& title, const std::string& body);

}  // namespace quillomar::platform
