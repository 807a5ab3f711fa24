#pragma once

#include <optional>
#include <string>

namespace quillomar::pop {

/// The token by which the reporting API knows this relay, as the environment or its file has it now.
std::optional<std::string> read_agent_token();

struct ApiReporting {
    std::string url;  ///< without a slash at its end
    std::string pop_id;
    std::string token;
};
/// Nothing, with a warning that says why, when the environment doesn't ask for reports.
std::optional<ApiReporting> read_api_reporting();

}  // namespace quillomar::pop
