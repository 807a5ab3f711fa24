/*
 * Declares the conversion of a notice event into a title and a body in a given language.
 */
#pragma once

#include <string>

#include "host/desktop/notice_events.h"
#include "platform/languages.h"

namespace quillomar::host {

struct NoticeTexts {
    std::string title;
    std::string body;
    bool operator==(const NoticeTexts&) const = default;
};
NoticeTexts notice_texts(const NoticeEvent& notice, platform::Language language);

}  // namespace quillomar::host
