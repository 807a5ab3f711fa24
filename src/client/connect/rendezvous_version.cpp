#include "client/connect/rendezvous_version.h"

#include <fmt/format.h>

#include "base/environment.h"
#include "base/strings.h"

namespace quillomar::client {
namespace {

constexpr const char* kVariable = "QUILLOMAR_CONNECT_RV2";

}  // namespace

std::optional<bool> rv2_env_state() {
    const auto value = base::trimmed_environment(kVariable);
    if (!value) return std::nullopt;
    if (base::equals_any_ignoring_case(*value, {"1", "true", "yes", "on"})) return true;
    if (base::equals_any_ignoring_case(*value, {"0", "false", "no", "off"})) return false;
    fmt::print(
        stderr,
        "{}: unrecognised value \"{}\" (expected one of 1/true/yes/on or 0/false/no/off) — ignoring it and deferring to the account setting\n",
        kVariable, *value);
    return std::nullopt;
}

bool rv2_resolve(std::optional<bool> environment, bool account_requires) {
    if (environment == false && account_requires) {
        fmt::print(stderr,
                   "{}=off ignored: the account requires rv=2, and a security policy cannot be downgraded by "
                   "a local override\n",
                   kVariable);
    }
    return account_requires || environment.value_or(false);
}

}  // namespace quillomar::client
