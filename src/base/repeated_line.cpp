#include "base/repeated_line.h"

#include <utility>

namespace quillomar::base {

bool RepeatedLine::allows(const std::string& key, std::string text, Duration interval, Instant now) {
    const auto said = said_.find(key);
    if (said != said_.end() && said->second.text == text && now - said->second.at < interval) return false;
    said_.insert_or_assign(key, Said{std::move(text), now});
    return true;
}

}  // namespace quillomar::base
