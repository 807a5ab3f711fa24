#pragma once

#include <memory>

#include "base/thread.h"
#include "pop/server/control_loop.h"
#include "pop/server/receive_loop.h"

namespace quillomar::pop {

/// The relay with all its components and threads.
class RelayServer {
 public:
    /// Binds the sockets and starts all threads except the receive loop.
    static std::expected<std::unique_ptr<RelayServer>, std::string> start(const ServeSettings& settings);
    ~RelayServer();

    const base::SocketAddress& address() const { return address_; }
    const base::SocketAddress& probe_address() const { return probe_address_; }
    /// Returns std::nullopt if the TCP relay is turned off.
    const std::optional<base::SocketAddress>& tcp_address() const { return tcp_address_; }

    /// Blocks until the shutdown, then ends and reports all sessions. Returns an error if the socket fails.
    Outcome<std::string> run(const Shutdown& shutdown);

 private:
    RelayServer(const ServeSettings& settings, base::UdpSocket socket);
    Outcome<std::string> start_reporter();
    Outcome<std::string> start_probes();
    void join_federation();
    Outcome<std::string> start_tcp_relay();
    Outcome<std::string> start_admission();
    Outcome<std::string> start_control();

    const ServeSettings settings_;
    const base::UdpSocket socket_;
    base::SocketAddress address_;
    base::SocketAddress probe_address_;
    std::optional<base::SocketAddress> tcp_address_;

    // Shared between the loops and the other threads
    base::Guarded<RelayTable> relay_;
    HostBindings bindings_;
    ClientGrants grants_;
    TcpCounters tcp_counters_;
    TrafficCounters traffic_;
    ControlInbox inbox_;

    // The base classes of these components do nothing; they are replaced if the component is turned on.
    std::unique_ptr<Reporter> reporter_ = std::make_unique<Reporter>();
    std::unique_ptr<Federation> federation_ = std::make_unique<Federation>();
    PushedMaterials materials_;
    std::unique_ptr<TcpRelay> tcp_ = std::make_unique<TcpRelay>();
    std::unique_ptr<Admission> admission_ = std::make_unique<Admission>();

    std::unique_ptr<ControlLoop> control_;
    base::Thread probe_thread_;
    base::Thread control_thread_;
};

}  // namespace quillomar::pop
