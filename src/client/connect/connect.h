#pragma once

#include <expected>
#include <memory>

#include "client/connect/connect_params.h"
#include "client/live/session.h"
#include "transport/connection_signer.h"

namespace quillomar::client {

/// Turns a request into a running session, whose data plane the caller then starts. Blocks until the attempt
/// ends, within about the request's time-out. Any number of attempts may run at once.
///
/// `custody` signs with the account's controller key, when the account has one; it may ask the user.
std::expected<std::unique_ptr<Session>, transport::ConnectError> connect_blocking_with_controller_custody(
    const ConnectParams& params, const transport::ConnectionSigner* custody = nullptr);

}  // namespace quillomar::client
