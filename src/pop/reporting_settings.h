#pragma once

#include <optional>
#include <string>

namespace quillomar::pop {

/// Returns the token that identifies this relay to the reporting API. Reads the environment or the token file
/// each time.
std::optional<std::string> read_agent_token();

struct ApiReporting {
    std::string url;  ///< without a trailing slash
    std::string pop_id;
    std::string token;
};
/// Returns std::nullopt if reports aren't enabled, after logging a warning with the reason.
std::optional<ApiReporting> read_api_reporting();

}  // namespace quillomar::pop
