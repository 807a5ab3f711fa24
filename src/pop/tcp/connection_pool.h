#pragma once

#include <memory>
#include <optional>

#include "base/guarded.h"
#include "base/socket_address.h"
#include "pop/tally.h"

namespace quillomar::pop {

/// Occupies a slot in a ConnectionPool until the last copy is destroyed.
using TcpConnSlot = std::shared_ptr<const void>;

/// Limits the number of connections, in total and per subscriber. The limit per subscriber doesn't apply to
/// connections that are `vouched_for`, because a whole office may share one address, and its hosts are
/// identified by their keys.
class ConnectionPool {
 public:
    explicit ConnectionPool(std::size_t max_total) : ConnectionPool(max_total, max_total) {}
    ConnectionPool(std::size_t max_total, std::size_t max_each)
        : max_total_(max_total), max_each_(max_each) {}

    /// Returns nullptr if there is no free slot.
    TcpConnSlot acquire(const base::IpAddress& source, bool vouched_for = false);
    /// Returns the subscriber whose oldest connection should be closed if acquire() fails: the one with the
    /// most connections that aren't vouched for.
    std::optional<base::IpAddress> find_connection_to_evict(const base::IpAddress& source) const;
    /// Returns the number of connections of this subscriber that aren't vouched for.
    std::size_t count(const base::IpAddress& source) const;

 private:
    struct Counts {
        std::size_t all = 0;
        Tally<base::IpAddress> each;  // by subscriber
    };

    const std::size_t max_total_;
    const std::size_t max_each_;
    const std::shared_ptr<base::Guarded<Counts>> counts_ = std::make_shared<base::Guarded<Counts>>();
};

}  // namespace quillomar::pop
