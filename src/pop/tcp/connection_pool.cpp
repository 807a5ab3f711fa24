#include "pop/tcp/connection_pool.h"

#include <algorithm>

namespace quillomar::pop {

std::size_t ConnectionPool::Counts::of(const base::IpAddress& subscriber) const {
    const auto known = each.find(subscriber);
    return known == each.end() ? 0 : known->second;
}

void ConnectionPool::Counts::remove(const base::IpAddress& subscriber) {
    const auto known = each.find(subscriber);
    if (--known->second == 0) each.erase(known);
}

TcpConnSlot ConnectionPool::acquire(const base::IpAddress& source, bool vouched_for) {
    const base::IpAddress own = source.subscriber();
    const bool added = counts_->change([&](Counts& counts) {
        if (counts.all >= most_ || (!vouched_for && counts.of(own) >= most_each_)) return false;
        ++counts.all;
        if (!vouched_for) ++counts.each[own];
        return true;
    });
    if (!added) return nullptr;
    return {counts_.get(), [counts = counts_, own, vouched_for](const void*) {
                counts->change([&](Counts& all) {
                    --all.all;
                    if (!vouched_for) all.remove(own);
                });
            }};
}

std::optional<base::IpAddress> ConnectionPool::who_makes_room_for(const base::IpAddress& source) const {
    const base::IpAddress own = source.subscriber();
    return counts_->read([&](const Counts& counts) -> std::optional<base::IpAddress> {
        if (counts.all < most_) return own;
        const auto most = std::ranges::max_element(counts.each, {},
                                                   [](const auto& subscriber) { return subscriber.second; });
        if (most == counts.each.end()) return std::nullopt;
        return counts.of(own) == most->second ? own : most->first;
    });
}

std::size_t ConnectionPool::count(const base::IpAddress& source) const {
    return counts_->read([&](const Counts& counts) { return counts.of(source.subscriber()); });
}

}  // namespace quillomar::pop
