#pragma once

#include "client/account/sign_in_records.h"
#include "client/bridge/account_records.h"

/// The signed-in account, as the user interface holds it and as the library does.
namespace quillomar::client::bridge {

AccountSession from_core(const client::AccountSession& session);
/// What the user interface isn't told of a profile stays empty.
client::AccountSession into_core(const AccountSession& session);

Role role_of(client::Role role);

/// "OWNER" and so on.
template <typename Text>
std::optional<std::string> text_of(const std::optional<Text>& value) {
    return value ? std::optional(std::string(base::json_text_of(*value))) : std::nullopt;
}

}  // namespace quillomar::client::bridge
