#include "pop/serve/source_key_limiter.h"

namespace quillomar::pop {

bool SourceKeyLimiter::allow(const base::IpAddress& source, const std::string& key, Instant now) {
    if (sources_.size() + keys_.size() >= kMostEntries) {
        // A flood fills the tables faster than they run out: looking more often would only cost more.
        if (now - swept_ >= WindowCounts<std::string>::kWindow) forget_old(now);
        const bool full = sources_.size() + keys_.size() >= kMostEntries;
        if (full && !(sources_.contains(source) && keys_.contains(key))) return false;
    }
    return sources_.count(source, now) <= per_source_ && keys_.count(key, now) <= per_key_;
}

bool SourceKeyLimiter::would_allow(const base::IpAddress& source, const std::string& key, Instant now) const {
    return sources_.peek(source, now) < per_source_ && keys_.peek(key, now) < per_key_;
}

void SourceKeyLimiter::forget_old(Instant now) {
    sources_.forget_old(now);
    keys_.forget_old(now);
    swept_ = now;
}

}  // namespace quillomar::pop
