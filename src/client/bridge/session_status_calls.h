#pragma once

#include "client/bridge/session_records.h"

/// Status and statistics of a session. If the session doesn't exist, the functions return empty results
/// instead of errors.
namespace quillomar::client::bridge {

VideoReceiveStats session_stats(std::int64_t session_id);
/// Returns the version of the record that session_stats() returns.
std::int32_t session_stats_shape_v2();
VideoReceiveStats video_receive_stats_default();
AudioReceiveStats audio_receive_stats_default();

/// Returns the algorithms of the session's key exchange.
std::optional<std::string> session_crypto(std::int64_t session_id);
/// Returns the algorithms of the key exchange if any session is open.
std::optional<std::string> quillomar_get_session_crypto();
/// Return the relay through which the session was established, and its round-trip time.
std::optional<std::string> session_pop_info(std::int64_t session_id);
std::optional<std::uint32_t> session_pop_rtt_ms(std::int64_t session_id);

}  // namespace quillomar::client::bridge
