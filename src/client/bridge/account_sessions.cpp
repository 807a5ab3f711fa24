#include "client/bridge/account_sessions.h"

namespace quillomar::client::bridge {
namespace {

template <typename Role>
std::optional<Role> role_of(const std::optional<std::string>& text) {
    return text ? base::json_value_of<Role>(*text) : std::nullopt;
}

}  // namespace

AccountSession from_core(const client::AccountSession& session) {
    AccountSession told{session.base_url, session.access_token, session.refresh_token};
    if (!session.user) return told;
    const client::UserProfile& user = *session.user;
    told.user = UserProfile{.id = user.id,
                            .email = user.email,
                            .display_name = user.display_name,
                            .role = static_cast<Role>(user.role),
                            .tenant_role = text_of(user.tenant_role),
                            .platform_role = text_of(user.platform_role),
                            .parent_user_id = user.parent_user_id,
                            .tenant_root_id = user.tenant_root_id,
                            .account_path = user.account_path,
                            .account_number = user.account_number,
                            .depth = user.depth,
                            .max_sub_accounts = user.max_sub_accounts,
                            .max_concurrent_remote_sessions = user.max_concurrent_remote_sessions,
                            .connect_rv2_required = user.connect_rv2_required,
                            .mfa_enabled = user.mfa_enabled};
    return told;
}

client::AccountSession into_core(const AccountSession& session) {
    client::AccountSession held{session.base_url, session.access_token, session.refresh_token};
    if (!session.user) return held;
    const UserProfile& user = *session.user;
    client::UserProfile& profile = held.user.emplace();
    profile.id = user.id;
    profile.email = user.email;
    profile.display_name = user.display_name;
    profile.role = static_cast<client::Role>(user.role);
    profile.tenant_role = role_of<TenantRole>(user.tenant_role);
    profile.platform_role = role_of<PlatformRole>(user.platform_role);
    profile.parent_user_id = user.parent_user_id;
    profile.tenant_root_id = user.tenant_root_id;
    profile.account_path = user.account_path;
    profile.account_number = user.account_number;
    profile.depth = user.depth;
    profile.max_sub_accounts = user.max_sub_accounts;
    profile.max_concurrent_remote_sessions = user.max_concurrent_remote_sessions;
    profile.connect_rv2_required = user.connect_rv2_required;
    profile.mfa_enabled = user.mfa_enabled;
    return held;
}

}  // namespace quillomar::client::bridge
