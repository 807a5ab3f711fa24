#include "pop/server/serve.h"

#include <fmt/format.h>

#include "base/address_class.h"
#include "pop/admission/admission_pipeline.h"
#include "pop/federation/relay_federation.h"
#include "pop/report/api_reporter.h"
#include "pop/server/nat_probe.h"
#include "pop/tcp/tcp_relay_server.h"

namespace quillomar::pop {
namespace {

constexpr std::size_t kReceiveBuffer = 8 * 1024 * 1024;  // buffers datagrams while the loop is busy

/// Returns the value, or an error that begins with the failed step.
template <typename T>
std::expected<T, std::string> named(std::string_view step, std::expected<T, base::IoError> result) {
    if (!result) return fail(fmt::format("{}: {}", step, result.error().message()));
    return *std::move(result);
}

/// Logs everything that keeps hosts and controllers away. Otherwise the log would hardly mention it, because
/// the relay doesn't answer them.
void warn_of_missing_settings(const ServeSettings& settings) {
    const auto warn = [](std::string_view problem) { fmt::print(stderr, "WARN {}\n", problem); };
    if (!settings.advertised_relay) {
        warn(
            "no host can register here: neither --advertise-relay ADDR nor QUILLOMAR_POP_ADVERTISE_RELAY=ADDR "
            "is set");
    }
    if (settings.cookie_keys.empty())
        warn("only old hosts can register here: QUILLOMAR_POP_RENDEZVOUS_COOKIE_KEY_HEX is not set");
    if (!settings.advertised_tcp_relay)
        warn("only old hosts are reached through this relay: QUILLOMAR_ENABLE_TCP_RELAY is not set");
    if (!settings.trust_reader)
        warn("only old hosts are reached through this relay: QUILLOMAR_POP_TRUST_READER_URL is not set");

    const auto check_address = [&](std::string_view name, const std::optional<base::SocketAddress>& address) {
        if (address && (!base::is_public_ip(address->ip) || address->port == 0))
            warn(fmt::format("the {} address {} can't be reached from the internet", name, address->text()));
    };
    check_address("advertised relay", settings.advertised_relay);
    check_address("advertised TCP relay", settings.advertised_tcp_relay);
}

}  // namespace

RelayServer::RelayServer(const ServeSettings& settings, base::UdpSocket socket)
    : settings_(settings), socket_(std::move(socket)), relay_(RelayTable(settings.host_limit)) {}

RelayServer::~RelayServer() { federation_->stop(); }

std::expected<std::unique_ptr<RelayServer>, std::string> RelayServer::start(const ServeSettings& settings) {
    TRY(base::UdpSocket socket, named("bind", base::UdpSocket::bind(settings.bind)));
    (void)socket.set_receive_buffer(kReceiveBuffer);
    std::unique_ptr<RelayServer> server(new RelayServer(settings, std::move(socket)));
    TRY(server->address_, named("local_addr", server->socket_.local_address()));
    TRY_DO(server->start_reporter());
    TRY_DO(server->start_probes());
    fmt::print(stderr,
               "pop trust admission strict_mode={} mode=trust-anchor-presence-only "
               "signer_snapshot_verification=deferred_to_step_5b dataplane_debug={}\n",
               settings.strict, settings.dataplane_debug);
    server->join_federation();
    TRY_DO(server->start_tcp_relay());
    server->federation_->start(*server->tcp_);
    TRY_DO(server->start_admission());
    TRY_DO(server->start_control());
    warn_of_missing_settings(settings);

    const std::size_t peers = settings.federation_peers.size();
    fmt::print(stderr, "quillomar-pop-server listening on {} region={} federation_peers={} federation={}\n",
               server->address_.text(), settings.region, peers, peers > 0 ? "enabled" : "disabled");
    fmt::print(stderr, "quillomar-pop-server NAT probe listening on {}\n", server->probe_address_.text());
    return server;
}

Outcome<std::string> RelayServer::start_reporter() {
    if (!settings_.reporting) return {};
    TRY(reporter_, named("spawn reporter", ApiReporter::start(*settings_.reporting, settings_.region)));
    return {};
}

Outcome<std::string> RelayServer::start_probes() {
    TRY(base::UdpSocket socket, named("probe bind", base::UdpSocket::bind(settings_.probe_bind)));
    TRY(probe_address_, named("probe local_addr", socket.local_address()));
    TRY(probe_thread_, named("spawn probe responder", start_probe_responder(std::move(socket))));
    return {};
}

void RelayServer::join_federation() {
    if (settings_.federation_peers.empty()) return;
    const base::SocketAddress relay = *settings_.advertised_relay;  // always set for relays with peers
    federation_ = std::make_unique<RelayFederation>(
        FederationSettings{settings_.region, relay, settings_.advertised_tcp_relay.value_or(relay),
                           settings_.federation_peers, *settings_.federation_secret, settings_.signing_key},
        socket_, bindings_);
}

Outcome<std::string> RelayServer::start_tcp_relay() {
    if (!settings_.tcp_bind || !settings_.advertised_tcp_relay) return {};
    TRY(auto relay,
        TcpRelayServer::start(
            {settings_.region, *settings_.tcp_bind, *settings_.advertised_tcp_relay, settings_.host_limit},
            {bindings_, grants_, *federation_, materials_, *reporter_, tcp_counters_}));
    tcp_address_ = relay->address();
    tcp_ = std::move(relay);
    return {};
}

Outcome<std::string> RelayServer::start_admission() {
    fmt::print(stderr, "V4 admission pipeline {}\n",
               settings_.trust_reader ? "enabled" : "disabled (no trust-reader config)");
    if (!settings_.trust_reader) return {};
    TRY(admission_,
        named("spawn admission", AdmissionPipeline::start(*settings_.trust_reader, settings_.region,
                                                          settings_.growth(), [this] { inbox_.wake(); })));
    return {};
}

Outcome<std::string> RelayServer::start_control() {
    const ControlContext context{settings_, socket_,      relay_,     bindings_,   grants_,
                                 *tcp_,     *federation_, materials_, *admission_, *reporter_};
    control_ = std::make_unique<ControlLoop>(context, tcp_counters_, traffic_, base::monotonic_now());
    TRY(control_thread_, named("spawn control loop", base::Thread::start("quillomar-pop-control",
                                                                         [this](const std::stop_token& stop) {
                                                                             control_->run(inbox_, stop);
                                                                         })));
    return {};
}

Outcome<std::string> RelayServer::run(const Shutdown& shutdown) {
    std::vector<base::SocketAddress> peers;
    peers.reserve(settings_.federation_peers.size());
    for (const FederationPeer& peer : settings_.federation_peers) peers.push_back(peer.address);
    ReceiveLoop loop(
        {socket_, relay_, grants_, inbox_, traffic_, std::move(peers), settings_.dataplane_debug});
    const auto ended = loop.run(shutdown);
    control_thread_ = {};  // ends all sessions
    federation_->stop();
    tcp_.reset();  // ends all sessions over TCP
    reporter_->shut_down();
    return ended;
}

}  // namespace quillomar::pop
