#include "client/bridge/connecting_calls.h"

#include <fmt/format.h>

#include "base/strings.h"
#include "client/bridge/call_errors.h"
#include "client/bridge/client_identities.h"
#include "client/bridge/open_sessions.h"
#include "client/bridge/relay_status.h"
#include "client/connect/connect.h"
#include "client/connect/host_version_floor.h"
#include "client/keys/account_key_files.h"
#include "client/trust/controller_custody.h"
#include "codec/size_fitting.h"
#include "transport/relay_directory.h"

namespace quillomar::client::bridge {
namespace {

/// Converts an error of the controller key to an error of connect_v2().
ConnectErrorInfo key_error(const TrustBridgeErrorInfo& error) {
    return {ConnectErrorKind::Crypto, error.code, error.message};
}

/// Returns `preferred`, rounded down to an even number, or `otherwise` if it is missing or too small.
std::uint32_t display_length(std::optional<std::int32_t> preferred, std::uint32_t otherwise) {
    constexpr std::int32_t kMinSide = 16;
    return preferred >= kMinSide ? static_cast<std::uint32_t>(*preferred) & ~1u : otherwise;
}

/// Returns the longer side of a video frame with the proportions of `shape` that fits into `display`.
std::uint16_t long_edge_within(codec::Size display, codec::Size shape) {
    constexpr std::uint32_t kMinSide = 360, kMaxSide = 7680;  // range that hosts accept
    const codec::Size fitted = codec::fit_size_within(shape, display);
    return static_cast<std::uint16_t>(std::clamp(std::max(fitted.width, fitted.height), kMinSide, kMaxSide));
}

/// Starts the session, and limits the video to the size of the caller's display. The proportions of the video
/// are unknown until the host has answered, so it first assumes a 16:9 display.
Outcome<transport::ConnectError> start_session(client::Session& session, const ConnectParams& params,
                                               Duration timeout) {
    constexpr codec::Size kDefaultShape{7680, 4320};
    const codec::Size display{display_length(params.preferred_width, 1920),
                              display_length(params.preferred_height, 1080)};
    const bool limited = params.preferred_width || params.preferred_height;
    if (limited) session.limit_initial_video_size(long_edge_within(display, kDefaultShape));
    TRY(const protocol::AckBody answer,
        session.start_data_plane(display.width, display.height, current_host_floor_policy(), timeout));
    const std::uint32_t long_edge = long_edge_within(display, {answer.width, answer.height});
    if (!limited || long_edge >= std::max(answer.width, answer.height)) return {};
    return session.limit_video_size(static_cast<std::uint16_t>(long_edge));
}

std::expected<std::optional<base::SocketAddress>, ConnectErrorInfo> address_of(
    const std::optional<std::string>& text) {
    if (!text) return std::nullopt;
    const auto address = base::SocketAddress::parse(*text);
    if (!address) return invalid_params("invalid socket address syntax");
    return address;
}

}  // namespace

std::expected<client::ConnectParams, ConnectErrorInfo> build_core_params(const ConnectParams& params) {
    TRY(const transport::DeviceIdentity identity, build_core_identity(params.identity));
    TRY(const auto pop_override, address_of(params.pop_override));
    TRY(const auto direct_address, address_of(params.direct_addr));
    TRY(const auto bind_address, address_of(params.bind_addr));
    if (pop_override && !transport::builtin_relay_at(*pop_override))
        return invalid_params("pop_override is no known relay's address");
    client::ConnectParams core{.host_id = params.host_id,
                               .client_id = identity.device_id,
                               .device_signing_key = identity.secret_key,
                               .password = {},
                               .timeout = std::chrono::milliseconds(std::max(params.timeout_ms, 1)),
                               .local_bind_address = bind_address.value_or(base::SocketAddress()),
                               .direct_address = direct_address,
                               .pop_override = pop_override,
                               .pop_selector = build_selector_config(params.pop_selector),
                               .connect_rv2_required = params.connect_rv2_required.value_or(false)};
    if (params.password) {
        core.password.emplace(std::uint8_t{params.password_flags},
                              crypto::SecretBuffer(params.password->begin(), params.password->end()));
    }
    return core;
}

std::expected<Session, ConnectErrorInfo> connect_v2(const ConnectParams& params,
                                                    std::int64_t controller_key_session) {
    const auto ticket = current_key_session(controller_key_session);
    if (!ticket) return fail(key_error(ticket.error()));
    if (const auto usable = require_controller_hardware(); !usable) {
        ConnectErrorInfo error = key_error(usable.error());
        // The user interface uses the text before the first colon as the reason.
        error.message = fmt::format("{}: {}", usable.error().field.value_or(""), error.message);
        return fail(std::move(error));
    }
    TRY(const client::ConnectParams core, build_core_params(params));
    const auto custody = load_connection_controller_custody(AccountKeyFiles::current().account_id, *ticket);
    if (!custody) return fail(key_error(custody.error()));

    auto connected = connect_blocking_with_controller_custody(core, custody->get());
    if (!connected) return fail(from_connect_error(connected.error()));
    const std::shared_ptr<client::Session> session = *std::move(connected);
    const auto started = start_session(*session, params, core.timeout);
    if (!started) return fail(from_connect_error(started.error()));
    if (session->selected_pop()) note_pop_in_use(*session->selected_pop());
    return Session{OpenSessions::instance().insert_session(session)};
}

Outcome<ConnectErrorInfo> session_disconnect(std::int64_t session_id) {
    TRY(const auto session, OpenSessions::instance().remove(session_id));
    session->close();
    return {};
}

std::expected<std::string, CallFailed> connect(const std::string& host) {
    const std::string_view name = base::trim(host);
    if (name.empty()) return fail(CallFailed{"host address is required"});
    std::uint64_t hash = 0xcbf29ce484222325;  // 64-bit FNV-1a
    for (const std::uint8_t byte : bytes_of(name)) hash = (hash ^ byte) * 0x100000001b3;
    return fmt::format("stub-session-{}", hash);
}

}  // namespace quillomar::client::bridge
