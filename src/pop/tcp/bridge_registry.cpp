#include "pop/tcp/bridge_registry.h"

namespace quillomar::pop {

BridgeRegistry::BridgeRegistration::BridgeRegistration(BridgeRegistry& registry, std::uint64_t connection_id,
                                                       HostSocket socket)
    : registry_(registry), connection_id_(connection_id), socket_(std::move(socket)) {
    registry_.sockets_.change([&](auto& sockets) { sockets[connection_id_].push_back(socket_); });
}

BridgeRegistry::BridgeRegistration::~BridgeRegistration() {
    registry_.sockets_.change([&](auto& sockets) {
        const auto own = sockets.find(connection_id_);
        std::erase(own->second, socket_);
        if (own->second.empty()) sockets.erase(own);
    });
}

void BridgeRegistry::shut_down(std::uint64_t connection_id) {
    const auto sockets = sockets_.read([&](const auto& all) {
        const auto found = all.find(connection_id);
        return found == all.end() ? std::vector<HostSocket>() : found->second;
    });
    for (const HostSocket& socket : sockets) socket->shut_down();
}

}  // namespace quillomar::pop
