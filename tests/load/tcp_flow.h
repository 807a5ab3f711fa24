#pragma once

#include "base/tcp_stream.h"
#include "flow.h"
#include "relay_hosts.h"

namespace quillomar::load {

/// Both ends of a connection through a server.
struct TcpPair {
    base::TcpStream from;
    base::TcpStream to;
};

/// Connects controllers to hosts over TCP. `relay` is the relay's UDP address, and `tcp_relay` its address
/// for TCP connections.
std::vector<TcpPair> connect_through_relay(const base::SocketAddress& relay,
                                           const base::SocketAddress& tcp_relay, std::size_t count);
/// Connects through any proxy that forwards connections to `backend`.
std::vector<TcpPair> connect_through_proxy(const base::SocketAddress& proxy,
                                           const base::SocketAddress& backend, std::size_t count);

/// Sends frames over all pairs as fast as possible. Counts bytes.
Throughput measure(const std::vector<TcpPair>& pairs, const std::function<Duration()>& processor_time);

}  // namespace quillomar::load
