#pragma once

#include <memory>
#include <optional>

#include "base/guarded.h"
#include "base/socket_address.h"
#include "pop/tally.h"

namespace quillomar::pop {

/// Counts a connection until its last owner is gone.
using TcpConnSlot = std::shared_ptr<const void>;

/// The connections that are in one stage: so many in all, and so many from one subscriber of those that
/// nobody vouches for. A whole office may have one address, and its hosts are known by their keys.
class ConnectionPool {
 public:
    explicit ConnectionPool(std::size_t most) : ConnectionPool(most, most) {}
    ConnectionPool(std::size_t most, std::size_t most_each) : most_(most), most_each_(most_each) {}

    /// Null when there is no room.
    TcpConnSlot acquire(const base::IpAddress& source, bool vouched_for = false);
    /// Then one of this subscriber's makes room: it has the most that nobody vouches for.
    std::optional<base::IpAddress> who_makes_room_for(const base::IpAddress& source) const;
    /// How many there are from this subscriber that nobody vouches for.
    std::size_t count(const base::IpAddress& source) const;

 private:
    struct Counts {
        std::size_t all = 0;
        Tally<base::IpAddress> each;  // by subscriber
    };

    const std::size_t most_;
    const std::size_t most_each_;
    const std::shared_ptr<base::Guarded<Counts>> counts_ = std::make_shared<base::Guarded<Counts>>();
};

}  // namespace quillomar::pop
