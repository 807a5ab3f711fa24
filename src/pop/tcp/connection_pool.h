#pragma once

#include <memory>
#include <optional>
#include <unordered_map>

#include "base/guarded.h"
#include "pop/keyed_hash.h"

namespace quillomar::pop {

/// Counts a connection until its last owner is gone.
using TcpConnSlot = std::shared_ptr<const void>;

/// The connections that are in one stage: so many in all, and so many from one address. Whoever has an IPv6
/// address has 2^64 of them, which count as one.
class ConnectionPool {
 public:
    ConnectionPool(std::size_t most, std::size_t most_each) : most_(most), most_each_(most_each) {}

    /// Null when there is no room.
    TcpConnSlot acquire(const base::IpAddress& source);
    /// Whoever has the most connections in a full pool, if `source` should have one of them.
    std::optional<base::IpAddress> who_makes_room_for(const base::IpAddress& source) const;

    /// The address by which the pool knows a source.
    static base::IpAddress holder(const base::IpAddress& source);

 private:
    struct Counts {
        std::size_t all = 0;
        std::unordered_map<base::IpAddress, std::size_t, KeyedHash> each;

        bool add(const base::IpAddress& source, std::size_t most, std::size_t most_each);
        void remove(const base::IpAddress& source);
    };

    const std::size_t most_;
    const std::size_t most_each_;
    const std::shared_ptr<base::Guarded<Counts>> counts_ = std::make_shared<base::Guarded<Counts>>();
};

}  // namespace quillomar::pop
