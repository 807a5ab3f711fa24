#pragma once

#include <map>
#include <set>

#include "base/clock.h"

namespace quillomar::pop {

/// Remembers for a limited time for which keys an event has occurred. If the table is full, the oldest entry
/// is removed.
template <typename Key>
class RecentEvents {
 public:
    RecentEvents(Duration lifetime, std::size_t max_events) : lifetime_(lifetime), max_events_(max_events) {}

    void record(const Key& key, Instant now) {
        forget(key);
        while (!by_age_.empty() &&
               (now - by_age_.begin()->first >= lifetime_ || by_age_.size() >= max_events_)) {
            forget(Key(by_age_.begin()->second));
        }
        times_.emplace(key, now);
        by_age_.emplace(now, key);
    }
    bool has(const Key& key, Instant now) const {
        const auto found = times_.find(key);
        return found != times_.end() && now - found->second < lifetime_;
    }
    void forget(const Key& key) {
        const auto found = times_.find(key);
        if (found == times_.end()) return;
        by_age_.erase({found->second, key});
        times_.erase(found);
    }

 private:
    Duration lifetime_;
    std::size_t max_events_;
    std::map<Key, Instant> times_;
    std::set<std::pair<Instant, Key>> by_age_;
};

}  // namespace quillomar::pop
