#include "app/core/account/user_profile.h"

#include "app/core/account/reply_members.h"

namespace quillomar::app {
namespace {

using client::bridge::Role;
using client::bridge::UserProfile;

Role role_of(const std::string& text) {
    if (text == "SUPERADMIN") return Role::Superadmin;
    if (text == "ADMIN") return Role::Admin;
    return text == "OPERATOR" ? Role::Operator : Role::Viewer;
}

ApiResult<UserProfile> read_profile(const Members& user) {
    TRY(const auto id, first_of<std::string>(user, {"id", "userId", "user_id"}));
    TRY(const auto email, first_of<std::string>(user, {"email"}));
    TRY(const auto display_name, first_of<std::string>(user, {"displayName", "display_name"}));
    TRY(const auto role, first_of<std::string>(user, {"role"}));
    UserProfile profile{.id = id.value_or(""),
                        .email = email.value_or(""),
                        .display_name = display_name.value_or(""),
                        .role = role_of(role.value_or(""))};
    TRY(profile.tenant_role, first_of<std::string>(user, {"tenantRole", "tenant_role"}));
    TRY(profile.platform_role, first_of<std::string>(user, {"platformRole", "platform_role"}));
    TRY(profile.parent_user_id, first_of<std::string>(user, {"parentUserId", "parent_user_id"}));
    TRY(profile.tenant_root_id, first_of<std::string>(user, {"tenantRootId", "tenant_root_id"}));
    TRY(profile.account_path, first_of<std::string>(user, {"accountPath", "account_path"}));
    TRY(profile.account_number, first_of<std::string>(user, {"accountNumber", "account_number"}));
    TRY(profile.depth, first_of<std::int32_t>(user, {"depth"}));
    TRY(profile.max_sub_accounts, first_of<std::int32_t>(user, {"maxSubAccounts", "max_sub_accounts"}));
    TRY(profile.max_concurrent_remote_sessions,
        first_of<std::int32_t>(user, {"maxConcurrentRemoteSessions", "max_concurrent_remote_sessions"}));
    TRY(profile.connect_rv2_required, first_of<bool>(user, {"connectRv2Required", "connect_rv2_required"}));
    profile.mfa_enabled = boolean(user, "mfaEnabled") == true || boolean(user, "mfa_enabled") == true;
    return profile;
}

}  // namespace

ApiResult<UserProfile> parse_user_profile(const std::string& body) {
    TRY(const Members reply, read_reply<Members>(body));
    const auto user = reply.find("user");
    const bool wrapped =
        user != reply.end() && std::holds_alternative<base::JsonValue::Object>(user->second.content);
    if (!wrapped) return read_profile(reply);
    return read_profile(base::read_part<Members>(user->second).value());  // can't fail for an object
}

bool is_account_admin(const UserProfile* profile) {
    return profile && (profile->platform_role == "PLATFORM_ADMIN" || profile->tenant_role == "OWNER" ||
                       profile->tenant_role == "ADMIN");
}

}  // namespace quillomar::app
