#pragma once

#include <string>
#include <variant>

#include "base/debug_form.h"
#include "base/result.h"

namespace quillomar::platform {

/// Why a notice isn't shown.
namespace notice_error {

/// This desktop shows no notices, or there is no desktop.
struct NoCentre {
    DEBUG_NAME(NoCentre)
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

using NoticeError = std::variant<notice_error::NoCentre, notice_error::NoAnswer, notice_error::Refused>;

/// Shows a banner on the desktop, in place of the last one that this system has shown there. Waits until the
/// desktop has taken it, ten seconds if need be.
Outcome<NoticeError> post_notice(const std::string& title, const std::string& body);

}  // namespace quillomar::platform
