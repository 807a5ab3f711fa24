#include "client/connect/relay_path.h"

#include <fmt/format.h>

#include <algorithm>

#include "client/connect/relay_tcp_path.h"
#include "client/connect/udp_handshake.h"
#include "transport/connection_diagnostics.h"

namespace quillomar::client {

using transport::diagnostic_event;

namespace {

constexpr Duration kRelayDelay = 300ms;
/// Time after which UDP is tried, too. Even if the first packet to the relay gets lost and is repeated after
/// a second, the host usually answers within this time.
constexpr Duration kTcpHeadStart = 2s;

}  // namespace

BackgroundRelayConnection::BackgroundRelayConnection(ConnectionAttempt& over_udp,
                                                     const base::SocketAddress& tcp_relay,
                                                     const std::string& region)
    : over_udp_(over_udp), attempt_(over_udp), start_(base::monotonic_now() + kRelayDelay) {
    over_udp.first_answered = attempt_.first_answered =
        std::make_shared<std::atomic<const ConnectionAttempt*>>();
    auto open = [this, tcp_relay, region](const std::stop_token& stop) {
        (void)base::sleep_until(start_, direct_ended_.get_token());
        if (!stop.stop_requested() && !attempt_.other_path_answered_first())
            result_ = attach_to_relay(attempt_, tcp_relay, region, stop);
    };
    if (auto thread = base::Thread::start("relay-meanwhile", std::move(open))) thread_ = *std::move(thread);
}

BackgroundRelayConnection::~BackgroundRelayConnection() {
    thread_.request_stop();
    direct_ended_.request_stop();
}

bool BackgroundRelayConnection::is_silent() {
    direct_ended_.request_stop();
    const auto answered = [this] { return attempt_.first_answered->load() != nullptr; };
    const Instant started = std::min(start_, base::monotonic_now());
    return !answered() && !thread_.join_until(started + kTcpHeadStart) && !answered();
}

std::optional<PathResult> BackgroundRelayConnection::take() {
    const bool given_up = attempt_.other_path_answered_first();
    if (given_up) thread_.request_stop();
    direct_ended_.request_stop();
    thread_.join();
    over_udp_.first_answered.reset();
    if (given_up) return std::nullopt;
    over_udp_.password_sent |= attempt_.password_sent;
    over_udp_.host_refused |= attempt_.host_refused;
    return std::move(result_);
}

PathResult connect_relay_preferring_tcp(ConnectionAttempt& attempt, const base::SocketAddress& relay,
                                        const base::SocketAddress& tcp_relay, const std::string& region,
                                        BackgroundRelayConnection& background_connection) {
    const auto try_udp = [&](const std::string& tcp_failure) {
        diagnostic_event("[04]", "relay_tcp_failed_udp_fallback", {{"error", tcp_failure}});
        auto over_udp = connect_over_udp(attempt, relay, ConnectionPath::Relay);
        if (over_udp) diagnostic_event("[04]", "relay_udp_fallback_selected", {{"relay_addr", relay.text()}});
        return over_udp;
    };
    std::optional<PathResult> over_udp;
    if (background_connection.is_silent()) {
        over_udp = try_udp("no answer yet");
        if (attempt.other_path_answered_first()) {
            over_udp.reset();  // can be tried again if the TCP connection fails
        } else if (*over_udp || !may_try_another_path(attempt, over_udp->error())) {
            return *std::move(over_udp);
        }
    }
    std::optional<PathResult> opened = background_connection.take();
    PathResult over_tcp = opened ? *std::move(opened) : attach_to_relay(attempt, tcp_relay, region);
    if (over_tcp) {
        diagnostic_event("[04]", "relay_tcp_selected", {{"relay_tcp_addr", tcp_relay.text()}});
        return over_tcp;
    }
    if (!may_try_another_path(attempt, over_tcp.error())) return over_tcp;
    const std::string tcp_failure = transport::message(over_tcp.error());
    if (!over_udp) over_udp = try_udp(tcp_failure);
    if (*over_udp || !may_try_another_path(attempt, over_udp->error())) return *std::move(over_udp);
    return fail(transport::connect_error::Rendezvous{
        fmt::format("tcp relay failed: {}; udp relay fallback failed: {}", tcp_failure,
                    transport::message(over_udp->error()))});
}

PathResult connect_over_udp(ConnectionAttempt& attempt, const base::SocketAddress& address,
                            ConnectionPath path, std::optional<Duration> first_answer) {
    TRY(auto keys, run_udp_handshake(attempt, address, first_answer.value_or(attempt.params.timeout)));
    // The host only accepts frames from one address. A connected socket keeps it if this computer gets
    // another.
    (void)attempt.socket->connect(address);
    return ConnectedPath{std::make_unique<transport::UdpFrameTransport>(attempt.socket, address),
                         std::move(keys), path, address};
}

}  // namespace quillomar::client
