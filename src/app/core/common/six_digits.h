#pragma once

#include <QString>
#include <algorithm>

namespace quillomar::app {

/// Whether a text can be the code that an authenticator shows.
inline bool is_six_digits(QStringView text) {
    return text.size() == 6 && std::ranges::all_of(text, [](QChar c) { return c >= u'0' && c <= u'9'; });
}

}  // namespace quillomar::app
