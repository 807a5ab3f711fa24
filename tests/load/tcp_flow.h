#pragma once

#include "base/tcp_stream.h"
#include "flow.h"
#include "relay_hosts.h"

namespace quillomar::load {

/// Two ends of a connection through a server.
struct TcpPair {
    base::TcpStream from;
    base::TcpStream to;
};

/// Controllers that came over TCP, each with its host. `relay` is the UDP address, `tcp_relay` where the legs
/// are attached.
std::vector<TcpPair> connect_through_relay(const base::SocketAddress& relay,
                                           const base::SocketAddress& tcp_relay, std::size_t count);
/// Through any proxy that connects whoever comes to `backend`.
std::vector<TcpPair> connect_through_proxy(const base::SocketAddress& proxy,
                                           const base::SocketAddress& backend, std::size_t count);

/// Sends frames from one end of each pair to the other as fast as they go through; counts bytes.
Throughput measure(const std::vector<TcpPair>& pairs, const std::function<Duration()>& processor_time);

}  // namespace quillomar::load
