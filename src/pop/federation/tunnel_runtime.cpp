#include "pop/federation/tunnel_runtime.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/address_class.h"
#include "base/end_process.h"
#include "base/rate_limits.h"

namespace quillomar::pop {
namespace {

constexpr std::size_t kMaxHandshakes = 16;
constexpr std::size_t kMaxPerRegion = 4;
constexpr Duration kConnectTimeout = 5s;
constexpr Duration kHandshakeTimeout = 5s;
constexpr Duration kPauseAfterError = 1s;
constexpr base::Backoff kDialBackoff{1s, 30s};
constexpr Duration kStableAfter = 30s;  // after this time, a lost tunnel is reopened quickly

base::Thread start_thread(std::string name, base::Thread::StoppableBody body) {
    auto thread = base::Thread::start(name, std::move(body));
    if (!thread) base::end_process(fmt::format("cannot start {}: {}", name, thread.error().message()));
    return *std::move(thread);
}

}  // namespace

TunnelRuntime::TunnelRuntime(TunnelSettings settings, const FederationTables& tables)
    : settings_(std::move(settings)), tables_(tables) {
    fmt::print(stderr, "INFO federated mTLS tunnel runtime starting: listen={} peers={}\n",
               settings_.listen.text(), settings_.identity.pinned_peers.size());
    threads_.push_back(
        start_thread("fed-tunnel-listener", [this](const std::stop_token& stop) { listen(stop); }));
    for (const PinnedPeer& peer : settings_.identity.pinned_peers) {
        threads_.push_back(start_thread("fed-tunnel-dialer",
                                        [this, &peer](const std::stop_token& stop) { dial(peer, stop); }));
    }
}

void TunnelRuntime::listen(const std::stop_token& stop) {
    const base::IpAddress ip = settings_.listen.ip.unmapped();
    if (ip.is_unspecified() || base::is_public_ip(ip)) {
        fmt::print(stderr,
                   "WARN federated tunnel listener not started: {} can be reached from the internet\n",
                   settings_.listen.text());
        return;
    }
    auto listener = base::TcpListener::bind(settings_.listen);
    if (!listener) {
        fmt::print(stderr, "WARN federated tunnel listener not started: {}\n", listener.error().message());
        return;
    }
    std::list<base::Thread> connections;
    while (!stop.stop_requested()) {
        if (!base::wait_for_input({listener->fd()}, std::nullopt, stop).value_or(true)) continue;
        // Doesn't block, because the connection may be closed already.
        auto accepted = listener->accept(base::monotonic_now());
        if (!accepted) {
            if (!accepted.error().is_timeout())
                base::sleep_until(base::monotonic_now() + kPauseAfterError, stop);
            continue;
        }
        connections.remove_if([](const base::Thread& thread) { return thread.finished(); });
        const auto& peers = settings_.identity.pinned_peers;
        const bool expected = std::any_of(peers.begin(), peers.end(), [&](const PinnedPeer& peer) {
            return peer.address.ip == accepted->peer.ip;
        });
        const bool admitted = expected && inbound_.change([](Inbound& inbound) {
            return inbound.handshakes < kMaxHandshakes && ++inbound.handshakes > 0;
        });
        if (!admitted) continue;
        auto thread = base::Thread::start(
            "fed-tunnel", [this, accepted = *std::move(accepted)](const std::stop_token& own_stop) mutable {
                accept(std::move(accepted), own_stop);
            });
        if (thread) {
            connections.push_back(*std::move(thread));
        } else {
            inbound_.change([](Inbound& inbound) { --inbound.handshakes; });
            fmt::print(stderr, "WARN federated tunnel dropped: {}\n", thread.error().message());
        }
    }
    for (base::Thread& thread : connections) thread.request_stop();  // the destructors then wait for them
}

void TunnelRuntime::accept(base::TcpListener::Accepted accepted, const std::stop_token& stop) {
    auto tls = shake_hands(std::move(accepted), stop);
    const bool admitted = inbound_.change([&](Inbound& inbound) {
        --inbound.handshakes;
        return tls && inbound.connections[tls->peer().region] < kMaxPerRegion &&
               ++inbound.connections[tls->peer().region] > 0;
    });
    if (!admitted) return;
    const std::string region = tls->peer().region;
    serve_tunnel(*std::move(tls), TunnelRole::Accepting, tables_, stop);
    inbound_.change([&](Inbound& inbound) { --inbound.connections[region]; });
}

std::expected<TlsStream, base::IoError> TunnelRuntime::shake_hands(base::TcpListener::Accepted accepted,
                                                                   const std::stop_token& stop) {
    TRY(TlsStream tls, TlsStream::establish(std::move(accepted.stream), TunnelRole::Accepting,
                                            settings_.identity, settings_.identity.pinned_peers,
                                            base::monotonic_now() + kHandshakeTimeout, stop));
    // A relay connects only from its own address.
    if (tls.peer().address.ip != accepted.peer.ip)
        return fail(base::IoError::bare(base::IoErrorKind::PermissionDenied));
    return tls;
}

void TunnelRuntime::dial(const PinnedPeer& peer, const std::stop_token& stop) {
    std::uint32_t failures = 0;
    while (!stop.stop_requested()) {
        if (auto socket = base::TcpStream::connect(peer.address, kConnectTimeout, stop)) {
            auto tls = TlsStream::establish(*std::move(socket), TunnelRole::Dialling, settings_.identity,
                                            {&peer, 1}, base::monotonic_now() + kHandshakeTimeout, stop);
            if (tls) {
                const Instant started_at = base::monotonic_now();
                serve_tunnel(*std::move(tls), TunnelRole::Dialling, tables_, stop);
                if (base::monotonic_now() - started_at >= kStableAfter) failures = 0;
            }
        }
        base::sleep_until(base::monotonic_now() + kDialBackoff.after(++failures), stop);
    }
}

}  // namespace quillomar::pop
