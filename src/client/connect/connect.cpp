#include "client/connect/connect.h"

#include <fmt/format.h>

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

std::string flag(bool value) { return value ? "true" : "false"; }

std::expected<std::shared_ptr<base::UdpSocket>, base::IoError> open_socket(const ConnectParams& params) {
    TRY(base::UdpSocket bound, base::UdpSocket::bind(params.local_bind_address));
    auto socket = std::make_shared<base::UdpSocket>(std::move(bound));
    const auto local = socket->local_address();
    diagnostic_event("[01]", "udp_socket_bound", {{"local_addr", local ? local->text() : "unknown"}});
    if (const auto set = socket->set_receive_buffer(kReceiveBuffer); !set) {
        fmt::print(stderr, "quillomar-client: unable to set UDP receive buffer to {} bytes: {}\n",
                   kReceiveBuffer, set.error().message());
    }
    TRY_DO(socket->set_read_timeout(params.timeout));
    return socket;
}

std::expected<std::unique_ptr<Session>, ConnectError> connect_inner(const ConnectParams& params,
                                                                    const ConnectionSigner& signer) {
    auto socket = open_socket(params);
    if (!socket) return fail(connect_error::Io{socket.error()});
    const auto connection_id = params.connection_id != 0 ? std::optional(params.connection_id)
                                                         : crypto::derive_connection_id(params.host_id);
    if (!connection_id) return fail(connect_error::Protocol{"cannot derive connection_id from host_id"});

    // The road through a relay joins here.
    if (!params.direct_address) return fail(connect_error::Protocol{"no direct address given"});
    const base::SocketAddress host = *params.direct_address;
    diagnostic_event("[02]", "direct_addr_selected", {{"relay_addr", host.text()}});
    TRY(transport::ControllerSessions keys,
        transport::run_controller_handshake_with_timeout(
            *socket, host, signer, {*connection_id, params.host_id, params.password, std::nullopt},
            std::nullopt));
    return Session::start({.transport = std::make_unique<transport::UdpFrameTransport>(*socket, host),
                           .keys = std::move(keys),
                           .connection_id = *connection_id,
                           .host_id = params.host_id,
                           .path = ConnectionPath::ManualDirect});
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
