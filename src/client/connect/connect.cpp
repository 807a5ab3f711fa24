#include "client/connect/connect.h"

#include "client/connect/udp_handshake.h"
#include "crypto/identifiers.h"
#include "transport/connection_diagnostics.h"

namespace quillomar::client {
namespace {

using transport::ConnectError;
using transport::ConnectionSigner;
using transport::diagnostic_event;
namespace connect_error = transport::connect_error;

std::string flag(bool value) { return value ? "true" : "false"; }

std::expected<std::unique_ptr<Session>, ConnectError> connect_inner(const ConnectParams& params,
                                                                    const ConnectionSigner& signer) {
    TRY(auto socket, open_socket(params));
    const auto connection_id = params.connection_id != 0 ? std::optional(params.connection_id)
                                                         : crypto::derive_connection_id(params.host_id);
    if (!connection_id) return fail(connect_error::Protocol{"cannot derive connection_id from host_id"});
    // The road through a relay joins here.
    if (!params.direct_address) return fail(connect_error::Protocol{"no direct address given"});
    diagnostic_event("[02]", "direct_addr_selected", {{"relay_addr", params.direct_address->text()}});
    TRY(UdpHandshake done, run_udp_handshake(std::move(socket), params, *connection_id, signer));
    return Session::start(
        {.transport = std::make_unique<transport::UdpFrameTransport>(done.socket, *params.direct_address),
         .keys = std::move(done.keys),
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
