#pragma once

#include <optional>

/// Under rv=2 a relay's answers are bound to the question, and a host that lives in another region can't be
/// passed off as one of the relay's own. The account decides; the environment may only ask for more.
namespace quillomar::client {

/// What QUILLOMAR_CONNECT_RV2 says, if it says anything.
std::optional<bool> rv2_env_state();

bool rv2_resolve(std::optional<bool> environment, bool account_requires);

}  // namespace quillomar::client
