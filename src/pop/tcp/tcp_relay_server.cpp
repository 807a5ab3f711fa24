#include "pop/tcp/tcp_relay_server.h"

#include <fmt/format.h>

#include <algorithm>
#include <thread>

#include "base/open_file_limit.h"

namespace quillomar::pop {
namespace {

/// Returns the maximum number of connections. Each host has a waiting connection, and some have another one
/// in a session, together with the controller's.
std::size_t max_legs(const TcpRelaySettings& settings) {
    return std::max<std::size_t>(2 * settings.host_limit, 512);
}

}  // namespace

TcpRelayServer::TcpRelayServer(base::TcpListener listener, const base::SocketAddress& address,
                               const TcpRelaySettings& settings, const TcpRelayDependencies& dependencies)
    : address_(address),
      attach_loop_(std::move(listener),
                   {{settings.region, settings.advertised}, dependencies.bindings, dependencies.grants},
                   max_legs(settings),
                   {dependencies.federation, dependencies.materials, pending_,
                    [this](PendingPair pair) { join(std::move(pair)); }}) {
    const BridgeContext context{dependencies.bindings, pending_, bridges_, dependencies.reporter,
                                dependencies.counters};
    const std::size_t processors = std::max(std::thread::hardware_concurrency(), 1u);
    for (std::size_t i = 0; i < processors; ++i) {
        bridge_loops_.push_back(std::make_unique<BridgeLoop>(context));
    }
}

std::expected<std::unique_ptr<TcpRelayServer>, std::string> TcpRelayServer::start(
    const TcpRelaySettings& settings, const TcpRelayDependencies& dependencies) {
    base::raise_open_file_limit();  // each connection needs a file descriptor
    auto listener = base::TcpListener::bind(settings.bind);
    if (!listener)
        return fail(fmt::format("tcp relay bind {}: {}", settings.bind.text(), listener.error().message()));
    const auto address = listener->local_address();
    if (!address) return fail("tcp relay local_addr: " + address.error().message());
    std::unique_ptr<TcpRelayServer> server(
        new TcpRelayServer(*std::move(listener), *address, settings, dependencies));
    if (const auto started = server->start_threads(); !started)
        return fail("tcp relay spawn: " + started.error().message());
    fmt::print(stderr, "quillomar-pop-server TCP relay listening on {} advertised_as={}\n", address->text(),
               settings.advertised.text());
    return server;
}

Outcome<base::IoError> TcpRelayServer::start_threads() {
    const auto start = [&](std::string name, auto& loop) -> Outcome<base::IoError> {
        TRY(base::Thread thread,
            base::Thread::start(std::move(name), [&loop](const std::stop_token& stop) { loop.run(stop); }));
        threads_.push_back(std::move(thread));
        return {};
    };
    for (const auto& loop : bridge_loops_) TRY_DO(start("quillomar-pop-tcp-bridge", *loop));
    return start("quillomar-pop-tcp-relay", attach_loop_);
}

void TcpRelayServer::join(PendingPair pair) {
    const auto idlest =
        std::ranges::min_element(bridge_loops_, {}, [](const auto& loop) { return loop->load(); });
    (*idlest)->join(std::move(pair));
}

std::optional<std::uint64_t> TcpRelayServer::waiting_host(std::uint64_t connection_id) {
    return pending_.waiting_host(connection_id);
}

std::optional<WaitingHost> TcpRelayServer::take_waiting_host(std::uint64_t connection_id,
                                                             std::uint64_t attach_nonce) {
    auto host = pending_.take_host(connection_id, attach_nonce);
    if (!host) return std::nullopt;
    return WaitingHost{std::move(host->stream),
                       std::make_shared<std::vector<TcpConnSlot>>(std::move(host->slots))};
}

void TcpRelayServer::purge(std::uint64_t connection_id) {
    pending_.purge(connection_id);
    bridges_.shut_down(connection_id);
}

}  // namespace quillomar::pop
