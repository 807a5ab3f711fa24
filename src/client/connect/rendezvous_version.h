#pragma once

#include <optional>

/// With version 2 of the rendezvous (rv=2), relays bind their answers to the request, so that answers to
/// other requests aren't accepted. The account's setting decides. The environment variable can enable it, but
/// not disable it.
namespace quillomar::client {

/// Returns the value of QUILLOMAR_CONNECT_RV2, or std::nullopt if it isn't set or invalid.
std::optional<bool> rv2_env_state();

bool rv2_resolve(std::optional<bool> environment, bool account_requires);

}  // namespace quillomar::client
