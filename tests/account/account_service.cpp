#include "account_service.h"

#include <fmt/format.h>

#include "base/end_process.h"
#include "platform/deployment.h"
#include "service_answers.h"
#include "totp.h"

namespace quillomar::testing {
namespace {

constexpr Duration kAccessTokenLife = 15min;
constexpr Duration kTotpStepLife = 5min;

}  // namespace

const AccountService::Route AccountService::kRoutes[] = {
    {"POST", "/api/auth/login", Right::Anyone, &AccountService::login},
    {"POST", "/api/auth/totp/verify", Right::TotpStep, &AccountService::verify_totp},
    {"POST", "/api/auth/totp/enroll", Right::TotpStep, &AccountService::enroll_totp},
    {"POST", "/api/auth/totp/activate", Right::TotpStep, &AccountService::activate_totp},
    {"POST", "/api/auth/refresh", Right::Anyone, &AccountService::refresh},
    {"POST", "/api/auth/logout", Right::SignedIn, &AccountService::logout},
    {"POST", "/api/auth/password", Right::SignedIn, &AccountService::change_password},
    {"GET", "/api/me", Right::SignedIn, &AccountService::me},
    {"GET", "/api/v1/version/latest", Right::Anyone, &AccountService::manifest},
    {"GET", "/api/me/devices", Right::SignedIn, &AccountService::devices},
    {"GET", "/api/acl/can_connect", Right::SignedIn, &AccountService::can_connect},
    {"POST", "/api/devices/register", Right::SignedIn, &AccountService::register_device},
    {"POST", "/api/me/hosts/challenge", Right::SignedIn, &AccountService::challenge},
    {"POST", "/api/me/hosts", Right::SignedIn, &AccountService::register_host},
    {"POST", "/api/me/hosts/*/presence", Right::Anyone, &AccountService::host_presence},
    {"POST", "/api/me/hosts/*/trust-snapshot", Right::Anyone, &AccountService::trust_snapshot},
    {"POST", "/api/me/hosts/*/enrollment-binding", Right::Anyone, &AccountService::enrollment_binding},
    {"POST", "/api/me/controllers/challenge", Right::SignedIn, &AccountService::challenge},
    {"POST", "/api/me/controllers", Right::SignedIn, &AccountService::register_controller},
    {"POST", "/api/me/controller-requests/challenge", Right::SignedIn, &AccountService::challenge},
    {"POST", "/api/me/controller-requests", Right::SignedIn, &AccountService::request_controller},
    {"GET", "/api/me/controller-requests", Right::SignedIn, &AccountService::controller_requests},
    {"POST", "/api/me/controller-requests/*/approve", Right::SignedIn, &AccountService::approve_controller},
};

AccountService::AccountService(std::uint16_t port)
    : server_([this](const Request& request) { return answer(request); }, std::nullopt, port) {}

std::string AccountService::add_person(const std::string& email, const std::string& password) {
    std::lock_guard lock(state_lock_);
    people_.push_back(std::make_unique<Person>(Person{random_text(), email, password, "", ""}));
    return people_.back()->id;
}

std::string AccountService::add_person_with_totp(const std::string& email, const std::string& password) {
    add_person(email, password);
    std::lock_guard lock(state_lock_);
    return people_.back()->totp_secret = new_totp_secret();
}

void AccountService::expire_access_tokens() {
    std::lock_guard lock(state_lock_);
    for (auto& [token, access] : access_tokens_) access.expires = Instant();
}

std::size_t AccountService::asked(std::string_view path) const {
    const auto requests = server_.requests();
    return static_cast<std::size_t>(
        std::ranges::count_if(requests, [&](const Request& request) { return path_of(request) == path; }));
}

void AccountService::release(const std::string& version, const std::string& least_supported) {
    std::lock_guard lock(state_lock_);
    latest_ = version;
    least_supported_ = least_supported;
}

AccountService::Answer AccountService::answer(const Request& request) {
    std::lock_guard lock(state_lock_);
    for (const Route& route : kRoutes) {
        const auto id = match(route.path, path_of(request));
        if (route.method != request.method || !id) continue;
        Call call{.request = request, .body = Json::parse(request.body, nullptr, false), .id = *id};
        if (route.right != Right::Anyone) call.person = person_with(request, route.right);
        if (route.right != Right::Anyone && !call.person) return refusal(401, "token_expired");
        try {
            return (this->*route.answer)(call);
        } catch (const Json::exception& wrong) {  // a missing key, or a value of another type
            return refusal(400, wrong.what());
        }
    }
    return refusal(404, "not_found");
}

AccountService::Person* AccountService::person_with(const Request& request, Right right) {
    const auto header = request.headers.find("authorization");
    if (header == request.headers.end() || !header->second.starts_with("Bearer ")) return nullptr;
    const auto token = access_tokens_.find(header->second.substr(7));
    const bool is_good = token != access_tokens_.end() && base::monotonic_now() < token->second.expires &&
                         token->second.is_for_totp == (right == Right::TotpStep);
    if (!is_good) return nullptr;
    const auto person = std::ranges::find(people_, token->second.person, &Person::id);
    return person->get();
}

AccountService::Person* AccountService::person_named(std::string_view email) {
    const auto person = std::ranges::find(people_, email, &Person::email);
    return person == people_.end() ? nullptr : person->get();
}

std::string AccountService::id_of(const std::string& email) {
    const Person* person = person_named(email);
    if (!person) base::end_process("nobody here is called " + email);
    return person->id;
}

AccountService::Json AccountService::profile(const Person& person) {
    return {{"id", person.id},
            {"email", person.email},
            {"displayName", person.email.substr(0, person.email.find('@'))},
            {"role", "OPERATOR"},
            {"tenantRole", "OWNER"},
            {"permissions", {{"canManageTenant", true}, {"canOperateTenant", true}, {"canViewTenant", true}}},
            {"accountNumber", kAccountNumber},
            {"mfaEnabled", !person.totp_secret.empty()}};
}

AccountService::Answer AccountService::signed_in(const Person& person) {
    const std::string access = random_text(), refresh = random_text();
    access_tokens_[access] = {person.id, false, base::monotonic_now() + kAccessTokenLife};
    refresh_tokens_[refresh] = person.id;
    return success({{"access_token", access}, {"refresh_token", refresh}, {"user", profile(person)}});
}

AccountService::Answer AccountService::login(const Call& call) {
    (void)call.body.at("rememberMe").get<bool>();
    if (call.text("clientVersion") != "4.1.36" || call.text("os") != "macos")
        return refusal(409, "client_version_unsupported");
    const Person* person = person_named(call.text("email"));
    if (!person || person->password != call.text("password")) return refusal(401, "invalid_credentials");
    const bool has_totp = !person->totp_secret.empty();
    if (has_totp && call.body.contains("mfa_code")) {
        if (!totp_matches(person->totp_secret, call.text("mfa_code"))) return refusal(401, "invalid_mfa");
        return signed_in(*person);
    }
    const std::string token = random_text();
    access_tokens_[token] = {person->id, true, base::monotonic_now() + kTotpStepLife};
    return success({{"state", has_totp ? "pending-2fa" : "unbound"},
                    {"token_type", "totp"},
                    {"access_token", token},
                    {"expires_in_seconds", 300},
                    {"allowed", {has_totp ? "verify" : "enroll"}}});
}

AccountService::Answer AccountService::verify_totp(const Call& call) {
    if (call.person->totp_secret.empty()) return refusal(409, "totp_needs_rebind");
    if (!totp_matches(call.person->totp_secret, call.text("code"))) return refusal(401, "totp_invalid");
    return signed_in(*call.person);
}

AccountService::Answer AccountService::enroll_totp(const Call& call) {
    if (!call.person->totp_secret.empty()) return refusal(409, "already_registered");
    const std::string& secret = call.person->totp_offer = new_totp_secret();
    return success({{"secret", secret},
                    {"otpauth_url", "otpauth://totp/Quillomar:" + call.person->email + "?secret=" + secret}});
}

AccountService::Answer AccountService::activate_totp(const Call& call) {
    if (call.person->totp_offer.empty()) return refusal(409, "missing_secret_or_code");
    if (!totp_matches(call.person->totp_offer, call.text("code"))) return refusal(401, "totp_invalid");
    call.person->totp_secret = std::exchange(call.person->totp_offer, "");
    return signed_in(*call.person);
}

AccountService::Answer AccountService::refresh(const Call& call) {
    const auto old = refresh_tokens_.extract(call.text("refresh_token"));  // it is good once
    if (old.empty()) return refusal(401, "invalid_refresh_token");
    const std::string access = random_text(), refresh = random_text();
    access_tokens_[access] = {old.mapped(), false, base::monotonic_now() + kAccessTokenLife};
    refresh_tokens_[refresh] = old.mapped();
    return success({{"access_token", access}, {"refresh_token", refresh}});
}

AccountService::Answer AccountService::logout(const Call& call) {
    const auto token = refresh_tokens_.find(call.text("refresh_token"));
    if (token == refresh_tokens_.end() || token->second != call.person->id)
        return refusal(401, "session_invalidated");
    refresh_tokens_.erase(token);
    std::erase_if(access_tokens_, [&](const auto& entry) { return entry.second.person == call.person->id; });
    return success({{"ok", true}});
}

AccountService::Answer AccountService::change_password(const Call& call) {
    if (call.text("current_password") != call.person->password)
        return refusal(401, "invalid_current_password");
    call.person->password = call.text("new_password");
    return success({{"ok", true}});
}

AccountService::Answer AccountService::me(const Call& call) {
    return success({{"user", profile(*call.person)}});
}

AccountService::Answer AccountService::manifest(const Call& call) {
    if (call.request.target.find("platform=macos&channel=stable") == std::string::npos)
        return refusal(404, "not_found");
    const std::string origin(platform::kAccountOrigin);
    return success({{"latest", latest_},
                    {"min_supported", least_supported_},
                    {"download_url", origin + "/downloads/Quillomar-v" + latest_ + "-macos-arm64.dmg"},
                    {"sha256", std::string(64, '0')},
                    {"release_notes_url", origin + "/download"}});
}

}  // namespace quillomar::testing
