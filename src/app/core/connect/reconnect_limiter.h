#pragma once

#include <QString>
#include <chrono>
#include <map>
#include <vector>

namespace quillomar::app {

/// Limits automatic reconnects to three in five minutes per computer.
class ReconnectLimiter {
 public:
    using Time = std::chrono::steady_clock::time_point;

    /// Returns true and records the reconnect if it is allowed.
    bool allow_reconnect_start(const QString& target, Time now);
    /// Call when the user has connected to the computer manually.
    void clear_reconnect_history(const QString& target) { starts_.erase(target); }

 private:
    std::map<QString, std::vector<Time>> starts_;
};

}  // namespace quillomar::app
