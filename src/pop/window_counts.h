#pragma once

#include <unordered_map>

#include "base/clock.h"
#include "pop/keyed_hash.h"

namespace quillomar::pop {

/// Counts the events of each key, in windows of one second that begin with the key's first event.
template <typename Key>
class WindowCounts {
 public:
    static constexpr Duration kWindow = 1s;

    /// Counts one more event, and gives the number in this window.
    std::uint32_t count(const Key& key, Instant now) {
        Window& window = windows_.try_emplace(key, Window{now, 0}).first->second;
        if (now - window.begun >= kWindow) window = {now, 0};
        return ++window.events;
    }
    /// The number in this window, without another event.
    std::uint32_t peek(const Key& key, Instant now) const {
        const auto found = windows_.find(key);
        return found == windows_.end() || now - found->second.begun >= kWindow ? 0 : found->second.events;
    }
    bool contains(const Key& key) const { return windows_.contains(key); }
    std::size_t size() const { return windows_.size(); }
    void forget_old(Instant now) {
        std::erase_if(windows_, [&](const auto& entry) { return now - entry.second.begun >= kWindow; });
    }

 private:
    struct Window {
        Instant begun;
        std::uint32_t events;
    };

    std::unordered_map<Key, Window, KeyedHash> windows_;
};

}  // namespace quillomar::pop
