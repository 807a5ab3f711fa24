#include "client/connect/host_version_floor.h"

namespace quillomar::client {
namespace {

/// Below this no host is accepted, whatever manifest was seen.
constexpr protocol::HostVersion kBuiltInFloor{4, 1, 28};

}  // namespace

HostFloorPolicy current_host_floor_policy() { return {false, kBuiltInFloor}; }

}  // namespace quillomar::client
