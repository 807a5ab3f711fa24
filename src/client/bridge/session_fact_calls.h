#pragma once

#include "client/bridge/session_records.h"

/// How a session is doing. A session that isn't there has nothing to tell; that is no error.
namespace quillomar::client::bridge {

VideoReceiveStats session_stats(std::int64_t session_id);
/// What session_stats() fills.
std::int32_t session_stats_shape_v2();
VideoReceiveStats video_receive_stats_default();
AudioReceiveStats audio_receive_stats_default();

/// How the session's keys were agreed upon.
std::optional<std::string> session_crypto(std::int64_t session_id);
/// The same while any session is open.
std::optional<std::string> quillomar_get_session_crypto();
/// The relay that was asked for the host, and how far away it is.
std::optional<std::string> session_pop_info(std::int64_t session_id);
std::optional<std::uint32_t> session_pop_rtt_ms(std::int64_t session_id);

}  // namespace quillomar::client::bridge
