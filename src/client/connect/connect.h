#pragma once

#include <expected>
#include <memory>

#include "client/connect/connect_params.h"
#include "client/session/session.h"
#include "transport/connection_signer.h"

namespace quillomar::client {

/// Connects to a host and returns the session. The caller must then call Session::start_data_plane(). Blocks
/// for about the timeout of the request. Thread-safe.
///
/// `custody` signs with the account's controller key, if it has one. It may ask the user for confirmation.
std::expected<std::unique_ptr<Session>, transport::ConnectError> connect_blocking_with_controller_custody(
    const ConnectParams& params, const transport::ConnectionSigner* custody = nullptr);

}  // namespace quillomar::client
