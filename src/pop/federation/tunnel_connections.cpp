#include "pop/federation/tunnel_connections.h"

namespace quillomar::pop {

void TunnelConnections::add(const Handle& handle) {
    std::lock_guard lock(connections_lock_);
    connections_[handle->region].push_back(handle);
}

void TunnelConnections::remove(const Handle& handle) {
    std::lock_guard lock(connections_lock_);
    std::erase(connections_[handle->region], handle);
}

TunnelConnections::Handle TunnelConnections::find(const std::string& region) const {
    std::lock_guard lock(connections_lock_);
    const auto found = connections_.find(region);
    return found == connections_.end() || found->second.empty() ? nullptr : found->second.back();
}

void TunnelConnections::send_home_status() {
    std::lock_guard lock(connections_lock_);
    for (const auto& [region, handles] : connections_) {
        // If the channel is full, its thread is awake already.
        for (const Handle& handle : handles) handle->commands.try_send(tunnel_command::SendHomeStatus{});
    }
}

}  // namespace quillomar::pop
