#include "pop/tcp/connection_pool.h"

#include <algorithm>

namespace quillomar::pop {

bool ConnectionPool::Counts::add(const base::IpAddress& source, std::size_t most, std::size_t most_each) {
    const auto known = each.find(source);
    if (all >= most || (known != each.end() && known->second >= most_each)) return false;
    ++all;
    ++each[source];
    return true;
}

void ConnectionPool::Counts::remove(const base::IpAddress& source) {
    --all;
    const auto known = each.find(source);
    if (--known->second == 0) each.erase(known);
}

TcpConnSlot ConnectionPool::acquire(const base::IpAddress& source) {
    const base::IpAddress own = holder(source);
    if (!counts_->change([&](Counts& counts) { return counts.add(own, most_, most_each_); })) return nullptr;
    return {counts_.get(),
            [counts = counts_, own](const void*) { counts->change([&](Counts& all) { all.remove(own); }); }};
}

std::optional<base::IpAddress> ConnectionPool::who_makes_room_for(const base::IpAddress& source) const {
    return counts_->read([&](const Counts& counts) -> std::optional<base::IpAddress> {
        if (counts.all < most_) return std::nullopt;
        const auto own = counts.each.find(holder(source));
        const std::size_t has = own == counts.each.end() ? 0 : own->second;
        const auto most = std::max_element(counts.each.begin(), counts.each.end(),
                                           [](const auto& a, const auto& b) { return a.second < b.second; });
        if (most->second <= has + 1) return std::nullopt;
        return most->first;
    });
}

base::IpAddress ConnectionPool::holder(const base::IpAddress& source) {
    const base::IpAddress ip = source.unmapped();
    if (ip.is_v4()) return ip;
    std::array<std::uint8_t, 16> network{};
    std::copy_n(ip.octets().begin(), 8, network.begin());
    return base::IpAddress::v6(network);
}

}  // namespace quillomar::pop
