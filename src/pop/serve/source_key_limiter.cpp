#include "pop/serve/source_key_limiter.h"

namespace quillomar::pop {
namespace {

std::uint64_t hash_of(const base::IpAddress& source, std::string_view key) {
    return KeyedHash()(std::pair(source, key));
}

}  // namespace

bool SourceKeyLimiter::allow(const base::IpAddress& source, std::string_view text, Instant now) {
    const std::uint64_t key = hash_of(source, text);
    if (sources_.size() + keys_.size() >= kMostEntries) {
        // A flood fills the tables faster than they run out: looking more often would only cost more.
        if (now - swept_ >= WindowCounts<std::uint64_t>::kWindow) forget_old(now);
        const bool full = sources_.size() + keys_.size() >= kMostEntries;
        if (full && !(sources_.contains(source) && keys_.contains(key))) return false;
    }
    return sources_.count(source, now) <= per_source_ && keys_.count(key, now) <= per_key_;
}

bool SourceKeyLimiter::would_allow(const base::IpAddress& source, std::string_view key, Instant now) const {
    return sources_.peek(source, now) < per_source_ && keys_.peek(hash_of(source, key), now) < per_key_;
}

void SourceKeyLimiter::forget_old(Instant now) {
    sources_.forget_old(now);
    keys_.forget_old(now);
    swept_ = now;
}

}  // namespace quillomar::pop
