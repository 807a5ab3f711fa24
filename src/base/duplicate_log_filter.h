#pragma once

#include <map>
#include <string>

#include "base/clock.h"

namespace quillomar::base {

/// Suppresses repeated log messages: allows a message if its text is new for its key, or if the last one is
/// long enough ago.
class DuplicateLogFilter {
 public:
    static constexpr Duration kFailureInterval = 60s;

    bool allows(const std::string& key, std::string text, Duration interval, Instant now);
    /// Forgets the last message for this key. Returns false if there was none.
    bool forget(const std::string& key) { return logged_.erase(key) > 0; }

 private:
    struct LoggedLine {
        std::string text;
        Instant at;
    };
    std::map<std::string, LoggedLine> logged_;
};

}  // namespace quillomar::base
