#pragma once

#include <map>
#include <string>

#include "base/clock.h"

namespace quillomar::base {

/// Lets a log line through when its text is new for its key, or the last one is so long ago.
class RepeatedLine {
 public:
    static constexpr Duration kSameFailure = 60s;

    bool allows(const std::string& key, std::string text, Duration interval, Instant now);
    /// What was said of it is over. False when nothing was.
    bool forget(const std::string& key) { return said_.erase(key) > 0; }

 private:
    struct Said {
        std::string text;
        Instant at;
    };
    std::map<std::string, Said> said_;
};

}  // namespace quillomar::base
