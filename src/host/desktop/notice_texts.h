#pragma once

#include <optional>
#include <string>

#include "host/desktop/notice_events.h"

namespace quillomar::host {

enum class NoticeLanguage { ZhHans, ZhHant, En };
DEBUG_ENUM(NoticeLanguage, ZhHans, ZhHant, En)

/// The one for a person who likes this language best.
NoticeLanguage notice_language(const std::optional<std::string>& preferred);

struct NoticeTexts {
    std::string title;
    std::string body;
    bool operator==(const NoticeTexts&) const = default;
};
NoticeTexts notice_texts(const NoticeEvent& notice, NoticeLanguage language);

}  // namespace quillomar::host
