#pragma once

#include <QString>
#include <chrono>
#include <map>
#include <vector>

namespace quillomar::app {

/// Tabs reconnect by themselves, but only three times in five minutes to the same computer.
class ReconnectLimiter {
 public:
    using Time = std::chrono::steady_clock::time_point;

    /// Counts the start, unless there have been too many.
    bool allow_reconnect_start(const QString& target, Time now);
    /// The person has connected by hand.
    void clear_reconnect_history(const QString& target) { starts_.erase(target); }

 private:
    std::map<QString, std::vector<Time>> starts_;
};

}  // namespace quillomar::app
