#pragma once

#include "base/thread.h"
#include "base/udp_socket.h"

/// Reports to peers the address that the relay sees, so that they can detect their NAT. An answer is never
/// longer than its request, so the relay can't be used to amplify attacks.
namespace quillomar::pop {

/// Keys for limiting the rate of these answers.
constexpr const char* kStunKey = "stun-binding";
constexpr const char* kProbeKey = "relay-probe";

/// Starts a thread that answers on a separate port, so that a peer can compare the results of both ports.
std::expected<base::Thread, base::IoError> start_probe_responder(base::UdpSocket socket);

}  // namespace quillomar::pop
