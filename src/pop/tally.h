#pragma once

#include <algorithm>
#include <map>
#include <optional>

namespace quillomar::pop {

/// Counts items per key.
template <typename Key>
class Tally {
 public:
    void add(const Key& key) { ++counts_[key]; }
    void remove(const Key& key) {
        const auto found = counts_.find(key);
        if (found != counts_.end() && --found->second == 0) counts_.erase(found);
    }
    std::size_t of(const Key& key) const {
        const auto found = counts_.find(key);
        return found == counts_.end() ? 0 : found->second;
    }
    /// Returns the key with the highest count.
    std::optional<Key> largest() const {
        const auto most =
            std::ranges::max_element(counts_, {}, [](const auto& count) { return count.second; });
        return most == counts_.end() ? std::nullopt : std::optional(most->first);
    }

 private:
    std::map<Key, std::size_t> counts_;
};

}  // namespace quillomar::pop
