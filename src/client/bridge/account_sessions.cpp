#include "client/bridge/account_sessions.h"

namespace quillomar::client::bridge {
namespace {

template <typename Meant>
std::optional<Meant> role_in(const std::optional<std::string>& text) {
    return text ? base::json_value_of<Meant>(*text) : std::nullopt;
}

client::Role core_role_of(Role role) {
    switch (role) {
        case Role::Superadmin: return client::Role::Superadmin;
        case Role::Admin: return client::Role::Admin;
        case Role::Operator: return client::Role::Operator;
        case Role::Viewer: return client::Role::Viewer;
    }
    std::unreachable();
}

}  // namespace

Role role_of(client::Role role) {
    switch (role) {
        case client::Role::Superadmin: return Role::Superadmin;
        case client::Role::Admin: return Role::Admin;
        case client::Role::Operator: return Role::Operator;
        case client::Role::Viewer: return Role::Viewer;
    }
    std::unreachable();
}

AccountSession from_core(const client::AccountSession& session) {
    AccountSession told{session.base_url, session.access_token, session.refresh_token};
    if (!session.user) return told;
    const client::UserProfile& user = *session.user;
    UserProfile& profile = told.user.emplace(person_of<UserProfile>(user));
    profile.account_number = user.account_number;
    profile.max_concurrent_remote_sessions = user.max_concurrent_remote_sessions;
    profile.connect_rv2_required = user.connect_rv2_required;
    profile.mfa_enabled = user.mfa_enabled;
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
    profile.role = core_role_of(user.role);
    profile.tenant_role = role_in<TenantRole>(user.tenant_role);
    profile.platform_role = role_in<PlatformRole>(user.platform_role);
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
