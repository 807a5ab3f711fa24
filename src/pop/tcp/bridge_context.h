#pragma once

#include "pop/host_bindings.h"
#include "pop/reporter_port.h"
#include "pop/tcp/bridge_registry.h"
#include "pop/tcp/pending_legs.h"

namespace quillomar::pop {

/// Objects that the classes which join connections share with each other, and with the rest of the relay.
struct BridgeContext {
    const HostBindings& bindings;
    PendingLegs& pending;
    BridgeRegistry& bridges;
    Reporter& reporter;
    TcpCounters& counters;
};

/// The two ends of a session.
enum class Side : std::uint8_t { Host, Client };
inline Side other_side(Side side) { return side == Side::Host ? Side::Client : Side::Host; }

}  // namespace quillomar::pop
