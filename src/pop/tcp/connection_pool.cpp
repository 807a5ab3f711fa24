#include "pop/tcp/connection_pool.h"

namespace quillomar::pop {

TcpConnSlot ConnectionPool::acquire(const base::IpAddress& source, bool vouched_for) {
    const base::IpAddress own = source.subscriber();
    const bool added = counts_->change([&](Counts& counts) {
        if (counts.all >= max_total_ || (!vouched_for && counts.each.of(own) >= max_each_)) return false;
        ++counts.all;
        if (!vouched_for) counts.each.add(own);
        return true;
    });
    if (!added) return nullptr;
    return {counts_.get(), [counts = counts_, own, vouched_for](const void*) {
                counts->change([&](Counts& all) {
                    --all.all;
                    if (!vouched_for) all.each.remove(own);
                });
            }};
}

std::optional<base::IpAddress> ConnectionPool::find_connection_to_evict(const base::IpAddress& source) const {
    const base::IpAddress own = source.subscriber();
    return counts_->read([&](const Counts& counts) -> std::optional<base::IpAddress> {
        if (counts.all < max_total_) return own;
        const auto most = counts.each.largest();
        return most && counts.each.of(own) == counts.each.of(*most) ? own : most;
    });
}

std::size_t ConnectionPool::count(const base::IpAddress& source) const {
    return counts_->read([&](const Counts& counts) { return counts.each.of(source.subscriber()); });
}

}  // namespace quillomar::pop
