#include "app/core/account/user_profile.h"

#include <map>

namespace quillomar::app {
namespace {

using client::bridge::Role;
using client::bridge::UserProfile;

/// All of it may be missing.
struct Profile {
    std::optional<std::string> id, email, display_name, role, tenant_role, platform_role, parent_user_id,
        tenant_root_id, account_path, account_number;
    std::optional<std::int32_t> depth, max_sub_accounts, max_concurrent_remote_sessions;
    std::optional<bool> connect_rv2_required, mfa_enabled;
    JSON_RECORD(Profile, also(id, "userId", "user_id"), email, camel(display_name), role, camel(tenant_role),
                camel(platform_role), camel(parent_user_id), camel(tenant_root_id), camel(account_path),
                camel(account_number), depth, camel(max_sub_accounts), camel(max_concurrent_remote_sessions),
                camel(connect_rv2_required), camel(mfa_enabled))
};

Role role_of(const std::string& text) {
    if (text == "SUPERADMIN") return Role::Superadmin;
    if (text == "ADMIN") return Role::Admin;
    return text == "OPERATOR" ? Role::Operator : Role::Viewer;
}

}  // namespace

ApiResult<UserProfile> parse_user_profile(const std::string& body) {
    using Members = std::map<std::string, base::JsonValue>;
    TRY(const Members reply, read_reply<Members>(body));
    const auto user = reply.find("user");
    const bool wrapped =
        user != reply.end() && std::holds_alternative<base::JsonValue::Object>(user->second.content);
    TRY(const Profile profile, read_reply<Profile>(wrapped ? base::json_text(user->second) : body));
    return UserProfile{.id = profile.id.value_or(""),
                       .email = profile.email.value_or(""),
                       .display_name = profile.display_name.value_or(""),
                       .role = role_of(profile.role.value_or("")),
                       .tenant_role = profile.tenant_role,
                       .platform_role = profile.platform_role,
                       .parent_user_id = profile.parent_user_id,
                       .tenant_root_id = profile.tenant_root_id,
                       .account_path = profile.account_path,
                       .account_number = profile.account_number,
                       .depth = profile.depth,
                       .max_sub_accounts = profile.max_sub_accounts,
                       .max_concurrent_remote_sessions = profile.max_concurrent_remote_sessions,
                       .connect_rv2_required = profile.connect_rv2_required,
                       .mfa_enabled = profile.mfa_enabled.value_or(false)};
}

bool is_account_admin(const UserProfile* profile) {
    return profile && (profile->platform_role == "PLATFORM_ADMIN" || profile->tenant_role == "OWNER" ||
                       profile->tenant_role == "ADMIN");
}

}  // namespace quillomar::app
