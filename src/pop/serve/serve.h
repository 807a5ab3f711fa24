#pragma once

#include <memory>

#include "base/thread.h"
#include "pop/serve/control_loop.h"
#include "pop/serve/receive_loop.h"

namespace quillomar::pop {

/// The relay with all its parts and threads.
class RelayServer {
 public:
    /// Binds its sockets, and starts every thread but the receive loop.
    static std::expected<std::unique_ptr<RelayServer>, std::string> start(const ServeSettings& settings);
    ~RelayServer();

    const base::SocketAddress& address() const { return address_; }
    const base::SocketAddress& probe_address() const { return probe_address_; }
    /// Nothing when the TCP relay is off.
    const std::optional<base::SocketAddress>& tcp_address() const { return tcp_address_; }

    /// Serves until the shutdown, then ends the sessions and reports that; fails when the socket does.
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

    // What the loops and the other threads share.
    base::Guarded<RelayTable> relay_;
    HostBindings bindings_;
    ClientGrants grants_;
    TcpCounters tcp_counters_;
    TrafficCounters traffic_;
    ControlInbox inbox_;

    // The neighbours of the loops. Each of them has a form in which it is off.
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
