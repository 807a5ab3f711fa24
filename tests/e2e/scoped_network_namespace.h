#pragma once

#include "simulated_internet.h"

namespace quillomar::e2e {

/// An isolated network with these addresses, for the thread that creates it and the programs that the thread
/// starts. Requires root.
class ScopedNetworkNamespace {
 public:
    explicit ScopedNetworkNamespace(const std::vector<std::string>& addresses) {
        for (const auto& address : addresses) network_.ip("address add " + address + "/32 dev lo");
    }

    /// Cuts all connections, like a router that is switched off, or allows them again.
    void set_connected(bool connected) const {
        network_.ip(connected ? "link set lo up" : "link set lo down");
    }

 private:
    const Network network_;
    const Network::ScopedEntry visit_{network_};
};

}  // namespace quillomar::e2e
