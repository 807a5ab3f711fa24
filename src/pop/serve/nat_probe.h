#pragma once

#include "base/thread.h"
#include "base/udp_socket.h"

/// What a NAT makes of an address: peers ask, and the relay answers with what it sees. An answer is never
/// longer than its question, so nobody can use the relay to flood others.
namespace quillomar::pop {

constexpr std::uint8_t kProbe = 0xF1;
constexpr std::uint8_t kProbeAnswer = 0xF2;
inline bool is_probe(ByteView datagram) { return datagram.size() == 1 && datagram[0] == kProbe; }

/// The keys under which these answers are limited.
constexpr const char* kStunKey = "stun-binding";
constexpr const char* kProbeKey = "relay-probe";

/// Answers at a port of its own, so that a peer can compare what two ports see.
std::expected<base::Thread, base::IoError> start_probe_responder(base::UdpSocket socket);

}  // namespace quillomar::pop
