#include "base/duplicate_log_filter.h"

#include <utility>

namespace quillomar::base {

bool DuplicateLogFilter::allows(const std::string& key, std::string text, Duration interval, Instant now) {
    const auto logged = logged_.find(key);
    if (logged != logged_.end() && logged->second.text == text && now - logged->second.at < interval)
        return false;
    logged_.insert_or_assign(key, LoggedLine{std::move(text), now});
    return true;
}

}  // namespace quillomar::base
