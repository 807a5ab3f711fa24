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

Outcome<Answer> check_role(const Person& giver, const std::string& role) {
    const auto given = std::ranges::find(kRoles, role);
    if (given == kRoles.end()) return fail(refusal(400, "invalid_role"));
    if (!giver.is_admin()) return fail(refusal(403, "role_ceiling_exceeded"));
    return {};
}

/// Returns the account in the request's path if the user may manage it.
std::expected<Person*, Answer> sub_account(State& state, const Call& call) {
    Person* const person = find(state.people, &Person::id, call.id);
    if (!person) return fail(refusal(404, "not_found"));
    if (person->tenant_root_id != call.person->tenant_root_id)
        return fail(refusal(403, "cross_tenant_forbidden"));
    if (person == call.person || !call.person->manages(*person))
        return fail(refusal(403, "ancestor_scope_required"));
    return person;
}

}  // namespace

Result sub_accounts(State& state, const Call& call) {
    List<Person> list;
    std::ranges::copy_if(state.people, std::back_inserter(list.items), [&](const Person& person) {
        return &person != call.person && call.person->manages(person);
    });
    return success(list);
}

Result add_sub_account(State& state, const Call& call) {
    TRY(const NewSubAccount request, call.read<NewSubAccount>());
    TRY_DO(check_role(*call.person, request.tenant_role));
    if (request.password.size() < kMinPasswordLength) return refusal(400, "weak_password");
    if (state.person_named(request.email)) return refusal(409, "user_exists");
    if (std::ranges::count(state.people, call.person->id, &Person::parent_user_id) >=
        call.person->max_sub_accounts)
        return refusal(409, "quota_ceiling_exceeded");
    Person& person = state.add_person(request.email, request.password, call.person);
    person.display_name = request.display_name;
    person.role = person.tenant_role = request.tenant_role;
    return success(person, 201);
}

Result change_sub_account(State& state, const Call& call) {
    TRY(const RoleChange change, call.read<RoleChange>());
    TRY(Person* const person, sub_account(state, call));
    TRY_DO(check_role(*call.person, change.tenant_role));
    person->role = person->tenant_role = change.tenant_role;
    return success(*person);
}

Result disable_sub_account(State& state, const Call& call) {
    TRY(Person* const person, sub_account(state, call));
    person->status = "DISABLED";
    state.end_logins(*person);
    return success(*person);
}

}  // namespace quillomar::testing::account
