/*
 * Lists, creates, re-roles and disables the accounts below the signed-in user, for a test account
 * service that keeps its users in State. Each handler turns a Call into a success or a refusal
 * with an HTTP status and a code. The handlers that name an account in the path share one lookup,
 * and those that set a role share one role check. The checks come before the first change to the
 * state, so a refused call leaves the users as they were.
 */
#include "service_routes.h"

/// Accounts that a user manages for others.
namespace quillomar::testing::account {
namespace {

constexpr std::size_t kMinPasswordLength = 12;
constexpr std::array<std::string_view, 3> kRoles = {"VIEWER", "OPERATOR", "ADMIN"};  // highest role last

struct NewSubAccount {
    std::string email;
    std::string display_name;
    std::string password;
    std::string tenant_role;
    JSON_RECORD(NewSubAccount, email, camel(display_name), password, camel(tenant_role))
};
struct RoleChange {
    std::string tenant_role;
    JSON_RECORD(RoleChange, camel(tenant_role))
};

Outcome<Answer> check_role(const User& granting_user, const std::string& role) {
    // The role is looked up first, so an unknown one gives 400 even to a caller who isn't an
    // admin. A known one then needs an admin, even for VIEWER.
    const auto given = std::ranges::find(kRoles, role);
    if (given == kRoles.end()) return fail(refusal(400, "invalid_role"));
    if (!granting_user.is_admin()) return fail(refusal(403, "role_ceiling_exceeded"));
    return {};
}

/// Returns the account in the request's path if the user may manage it.
std::expected<User*, Answer> sub_account(State& state, const Call& call) {
    User* const user = find(state.users, &User::id, call.id);
    if (!user) return fail(refusal(404, "not_found"));
    if (user->tenant_root_id != call.user->tenant_root_id)
        return fail(refusal(403, "cross_tenant_forbidden"));
    // Compares addresses, so callers can't change their own role or disable themselves here.
    if (user == call.user || !call.user->manages(*user)) return fail(refusal(403, "ancestor_scope_required"));
    return user;
}

}  // namespace

Result sub_accounts(State& state, const Call& call) {
    List<User> list;
    std::ranges::copy_if(state.users, std::back_inserter(list.items),
                         [&](const User& user) { return &user != call.user && call.user->manages(user); });
    return success(list);
}

Result add_sub_account(State& state, const Call& call) {
    TRY(const NewSubAccount request, call.read<NewSubAccount>());
    TRY_DO(check_role(*call.user, request.tenant_role));
    if (request.password.size() < kMinPasswordLength) return refusal(400, "weak_password");
    if (state.user_named(request.email)) return refusal(409, "user_exists");
    // Counts direct children only. With a maximum of 3, the third account is added at a count of 2
    // and the fourth is refused.
    if (std::ranges::count(state.users, call.user->id, &User::parent_user_id) >= call.user->max_sub_accounts)
        return refusal(409, "quota_ceiling_exceeded");
    User& user = state.add_user(request.email, request.password, call.user);
    user.display_name = request.display_name;
    user.role = user.tenant_role = request.tenant_role;
    return success(user, 201);
}

Result change_sub_account(State& state, const Call& call) {
    TRY(const RoleChange change, call.read<RoleChange>());
    TRY(User* const user, sub_account(state, call));
    TRY_DO(check_role(*call.user, change.tenant_role));
    user->role = user->tenant_role = change.tenant_role;
    return success(*user);
}

Result disable_sub_account(State& state, const Call& call) {
    TRY(User* const user, sub_account(state, call));
    // The user stays in the list and so still counts towards the parent's maximum.
    user->status = "DISABLED";
    state.end_logins(*user);
    return success(*user);
}

}  // namespace quillomar::testing::account
