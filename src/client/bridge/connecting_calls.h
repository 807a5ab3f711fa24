#pragma once

#include "base/result.h"
#include "client/bridge/connect_records.h"
#include "client/connect/connect_params.h"

namespace quillomar::client::bridge {

/// A call that fails for its caller, without an answer.
struct CallFailed {
    std::string message;
};

/// Connects to a host and begins its pictures. Waits for people and networks, within about the time-out.
std::expected<Session, ConnectErrorInfo> connect_v2(const ConnectParams& params,
                                                    std::int64_t controller_key_session);

/// Ends a session; calls that still use it come to their end.
Outcome<ConnectErrorInfo> session_disconnect(std::int64_t session_id);

/// Connects nothing: an older way that only gives a name to what was typed.
std::expected<std::string, CallFailed> connect(const std::string& host);

std::expected<client::ConnectParams, ConnectErrorInfo> build_core_params(const ConnectParams& params);

}  // namespace quillomar::client::bridge
