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

/// What the user interface is told of every person; its records say more of some.
template <typename Told>
Told person_of(const auto& person) {
    return {.id = person.id,
            .email = person.email,
            .display_name = person.display_name,
            .role = role_of(person.role),
            .tenant_role = text_of(person.tenant_role),
            .platform_role = text_of(person.platform_role),
            .parent_user_id = person.parent_user_id,
            .tenant_root_id = person.tenant_root_id,
            .account_path = person.account_path,
            .depth = person.depth,
            .max_sub_accounts = person.max_sub_accounts};
}

}  // namespace quillomar::client::bridge
