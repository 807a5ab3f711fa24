#pragma once

#include <QString>
#include <algorithm>

#include "app/core/common/localized_text.h"

namespace quillomar::app {

inline constexpr Text kEnterSixDigits{u"Enter the six digits", u"请输入六位数字", u"請輸入六位數字"};

/// Returns true if the text can be a code of an authenticator.
inline bool is_six_digits(QStringView text) {
    return text.size() == 6 && std::ranges::all_of(text, [](QChar c) { return c >= u'0' && c <= u'9'; });
}

}  // namespace quillomar::app
