#pragma once

#include <memory>
#include <unordered_map>
#include <vector>

#include "base/guarded.h"
#include "base/tcp_stream.h"
#include "pop/keyed_hash.h"

namespace quillomar::pop {

/// The host connections that are joined with a controller. Allows any thread to close them.
class BridgeRegistry {
 public:
    using HostSocket = std::shared_ptr<const base::TcpStream>;

    /// Removes the connection from the registry when it is destroyed.
    class BridgeRegistration {
     public:
        BridgeRegistration(BridgeRegistry& registry, std::uint64_t connection_id, HostSocket socket);
        ~BridgeRegistration();
        BridgeRegistration(const BridgeRegistration&) = delete;
        BridgeRegistration& operator=(const BridgeRegistration&) = delete;

     private:
        BridgeRegistry& registry_;
        const std::uint64_t connection_id_;
        const HostSocket socket_;
    };

    void shut_down(std::uint64_t connection_id);

 private:
    base::Guarded<std::unordered_map<std::uint64_t, std::vector<HostSocket>, KeyedHash>> sockets_;
};

}  // namespace quillomar::pop
