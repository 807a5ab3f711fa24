#include "client/connect/connect.h"

#include <fmt/format.h>

#include <algorithm>

#include "crypto/identifiers.h"
#include "transport/connection_diagnostics.h"
#include "transport/controller_handshake.h"

namespace quillomar::client {
namespace {

using transport::ConnectError;
using transport::ConnectionSigner;
using transport::diagnostic_event;
namespace connect_error = transport::connect_error;

/// Pictures arrive in bursts, and the session's loop may be held up for a moment.
constexpr std::size_t kReceiveBuffer = 4 << 20;

/// How long the host may keep silent in the first attempt, and how much longer in each further one.
constexpr Duration kFirstPatience = 500ms;
constexpr Duration kMorePatience = 250ms;

std::string flag(bool value) { return value ? "true" : "false"; }

std::expected<std::shared_ptr<base::UdpSocket>, ConnectError> open_socket(const ConnectParams& params) {
    auto bound = base::UdpSocket::bind(params.local_bind_address);
    if (!bound) return fail(connect_error::Io{bound.error()});
    auto socket = std::make_shared<base::UdpSocket>(*std::move(bound));
    const auto local = socket->local_address();
    diagnostic_event("[01]", "udp_socket_bound", {{"local_addr", local ? local->text() : "unknown"}});
    if (const auto set = socket->set_receive_buffer(kReceiveBuffer); !set) {
        fmt::print(stderr, "quillomar-client: unable to set UDP receive buffer to {} bytes: {}\n",
                   kReceiveBuffer, set.error().message());
    }
    if (const auto set = socket->set_read_timeout(params.timeout); !set) {
        return fail(connect_error::Io{set.error()});
    }
    return socket;
}

/// The way to a host's own address, for one attempt at the handshake.
class DirectAttempt : public transport::UdpFrameTransport {
 public:
    DirectAttempt(std::shared_ptr<base::UdpSocket> socket, const base::SocketAddress& host, Instant deadline)
        : UdpFrameTransport(socket, host), socket_(std::move(socket)), deadline_(deadline) {}

    /// How long the host may keep silent before the attempt counts as lost.
    Outcome<base::IoError> set_patience(Duration patience) {
        const Duration left = std::max<Duration>(deadline_ - base::monotonic_now(), 1ms);
        return socket_->set_read_timeout(std::min(patience, left));
    }

    Outcome<ConnectError> send_frame(const protocol::Frame& frame) override {
        if (frame.payload_type == protocol::PayloadType::AuthPassword) {
            password_shown_ = true;
            if (auto set = set_patience(Duration::max()); !set) return fail(connect_error::Io{set.error()});
        }
        return UdpFrameTransport::send_frame(frame);
    }

    /// A password takes the host a while to judge, counts as one of few tries, and may be good only once.
    bool may_try_again(const ConnectError& error) const {
        return std::holds_alternative<connect_error::Rendezvous>(error) && !password_shown_ &&
               base::monotonic_now() < deadline_;
    }

 private:
    std::shared_ptr<base::UdpSocket> socket_;
    Instant deadline_;
    bool password_shown_ = false;
};

/// No message of a handshake is ever repeated, so one lost datagram costs the attempt. The next one starts
/// soon, and from a port of its own: on the old one the host still waits for the rest.
std::expected<EstablishedConnection, ConnectError> run_udp_handshake(
    const ConnectParams& params, const ConnectionSigner& signer, std::uint64_t connection_id,
    std::shared_ptr<base::UdpSocket> socket) {
    const Instant deadline = base::monotonic_now() + params.timeout;
    const transport::ControllerHandshakeRequest request{connection_id, params.host_id, params.password,
                                                        std::nullopt};
    for (Duration patience = kFirstPatience;; patience += kMorePatience) {
        auto attempt = std::make_unique<DirectAttempt>(socket, *params.direct_address, deadline);
        if (auto set = attempt->set_patience(patience); !set) return fail(connect_error::Io{set.error()});
        auto keys = transport::run_controller_handshake(*attempt, signer, request);
        if (keys) {
            return EstablishedConnection{.transport = std::move(attempt),
                                         .keys = *std::move(keys),
                                         .connection_id = connection_id,
                                         .host_id = params.host_id,
                                         .path = ConnectionPath::ManualDirect};
        }
        if (!attempt->may_try_again(keys.error())) return fail(keys.error());
        attempt.reset();
        socket.reset();  // the request may name the port
        TRY(socket, open_socket(params));
    }
}

std::expected<std::unique_ptr<Session>, ConnectError> connect_inner(const ConnectParams& params,
                                                                    const ConnectionSigner& signer) {
    TRY(auto socket, open_socket(params));
    const auto connection_id = params.connection_id != 0 ? std::optional(params.connection_id)
                                                         : crypto::derive_connection_id(params.host_id);
    if (!connection_id) return fail(connect_error::Protocol{"cannot derive connection_id from host_id"});
    // The road through a relay joins here.
    if (!params.direct_address) return fail(connect_error::Protocol{"no direct address given"});
    diagnostic_event("[02]", "direct_addr_selected", {{"relay_addr", params.direct_address->text()}});
    TRY(EstablishedConnection connection,
        run_udp_handshake(params, signer, *connection_id, std::move(socket)));
    return Session::start(std::move(connection));
}

}  // namespace

std::expected<std::unique_ptr<Session>, ConnectError> connect_blocking_with_controller_custody(
    const ConnectParams& params, const ConnectionSigner* custody) {
    const auto timeout = std::chrono::duration_cast<std::chrono::milliseconds>(params.timeout);
    diagnostic_event("[01]", "connect_start",
                     {{"target_id_len", std::to_string(params.host_id.size())},
                      {"direct_addr", flag(params.direct_address.has_value())},
                      {"pop_override", flag(params.pop_override.has_value())},
                      {"timeout_ms", std::to_string(timeout.count())},
                      {"controller_custody", flag(custody != nullptr)}});
    const transport::DeviceKeySigner device(params.device_signing_key);
    auto session = connect_inner(params, custody != nullptr ? *custody : device);
    if (!session) {
        diagnostic_event("[99]", "connect_failed", {{"error", transport::message(session.error())}});
        transport::maybe_dump_connect_diagnostics("failed");
        return session;
    }
    const std::string peer = params.direct_address->text();
    const ConnectionPath path = (*session)->path();
    diagnostic_event("[09]", "connect_success",
                     {{"relay_addr", peer},
                      {"selected_pop", "direct"},
                      {"connection_path", std::string(connection_path_name(path))},
                      {"selected_transport", std::string(selected_transport_name(path))},
                      {"selected_transport_addr", peer}});
    transport::maybe_dump_connect_diagnostics("success");
    return session;
}

}  // namespace quillomar::client
