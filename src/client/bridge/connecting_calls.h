#pragma once

#include "base/result.h"
#include "client/bridge/connect_records.h"
#include "client/connect/connect_params.h"

namespace quillomar::client::bridge {

/// The call itself has failed, so there is no result record.
struct CallFailed {
    std::string message;
};

/// Connects to a host and starts the video. Blocks while the user or the network must answer, for about
/// `timeout_ms`.
std::expected<Session, ConnectErrorInfo> connect_v2(const ConnectParams& params,
                                                    std::int64_t controller_key_session);

/// Ends a session. Calls on other threads that still use it return normally.
Outcome<ConnectErrorInfo> session_disconnect(std::int64_t session_id);

/// Obsolete. Doesn't connect, but only returns a name that is derived from `host`.
std::expected<std::string, CallFailed> connect(const std::string& host);

std::expected<client::ConnectParams, ConnectErrorInfo> build_core_params(const ConnectParams& params);

}  // namespace quillomar::client::bridge
