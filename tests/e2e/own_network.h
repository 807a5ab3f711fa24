#pragma once

#include "small_internet.h"

namespace quillomar::e2e {

/// A network for the thread that makes it and the programs that it starts, with these addresses and no way
/// out. Needs root.
class OwnNetwork {
 public:
    explicit OwnNetwork(const std::vector<std::string>& addresses) {
        for (const auto& address : addresses) network_.ip("address add " + address + "/32 dev lo");
    }

 private:
    const Network network_;
    const Network::Visit visit_{network_};
};

}  // namespace quillomar::e2e
