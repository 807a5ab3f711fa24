#pragma once

#include "base/bytes.h"

/// The one-byte messages with which hosts and controllers measure the round-trip time to a relay.
namespace quillomar::protocol {

constexpr std::uint8_t kRelayProbe = 0xF1;
constexpr std::uint8_t kRelayProbeAnswer = 0xF2;

inline bool is_relay_probe(ByteView datagram) { return datagram.size() == 1 && datagram[0] == kRelayProbe; }

}  // namespace quillomar::protocol
