#include "account_service.h"

#include <fnmatch.h>

#include "base/base64.h"
#include "base/end_process.h"
#include "base/hex.h"
#include "canonical/testing/account.h"
#include "crypto/identifiers.h"
#include "service_routes.h"
#include "totp.h"

namespace quillomar::testing {

using namespace account;

namespace {

struct Route {
    std::string_view request;        ///< "*" stands for an id
    std::optional<Purpose> purpose;  ///< purpose of the token that the request requires
    Handler* handler;
};

constexpr std::nullopt_t kAnyone = std::nullopt;
constexpr Route kRoutes[] = {
    {"POST /api/auth/login", kAnyone, login},
    {"POST /api/auth/totp/verify", Purpose::TotpStep, verify_totp},
    {"POST /api/auth/totp/enroll", Purpose::TotpStep, enroll_totp},
    {"POST /api/auth/totp/activate", Purpose::TotpStep, activate_totp},
    {"POST /api/auth/refresh", kAnyone, refresh},
    {"POST /api/auth/logout", Purpose::Session, logout},
    {"POST /api/auth/password", Purpose::Session, change_password},
    {"GET /api/me", Purpose::Session, me},
    {"GET /api/v1/version/latest", kAnyone, update_manifest},

    {"GET /desktop-login", kAnyone, show_sign_in_page},
    {"POST /desktop-login", kAnyone, sign_in_for_program},
    {"POST /api/auth/desktop/exchange", kAnyone, exchange_browser_code},
    {"GET /login", kAnyone, show_sign_in_page},
    {"POST /login", kAnyone, enrol_in_browser},
    {"POST /api/auth/passkey/login/options", kAnyone, passkey_login_options},
    {"POST /api/auth/passkey/login/verify", kAnyone, passkey_login},
    {"POST /api/auth/passkey/register/options", Purpose::PasskeySetup, passkey_setup_options},
    {"POST /api/auth/passkey/register/verify", Purpose::PasskeySetup, set_up_passkey},
    {"POST /api/auth/recovery-codes/acknowledge", Purpose::RecoveryCodes, acknowledge_recovery_codes},

    {"GET /api/sub-accounts", Purpose::Session, sub_accounts},
    {"POST /api/sub-accounts", Purpose::Session, add_sub_account},
    {"PATCH /api/sub-accounts/*", Purpose::Session, change_sub_account},
    {"DELETE /api/sub-accounts/*", Purpose::Session, disable_sub_account},

    {"GET /api/me/devices", Purpose::Session, devices},
    {"GET /api/acl/can_connect", Purpose::Session, can_connect},
    {"POST /api/devices/register", Purpose::Session, register_device},
    {"GET /api/me/hosts", Purpose::Session, hosts},
    {"GET /api/me/hosts/by-display-id/*", Purpose::Session, host_by_display_id},
    {"POST /api/me/hosts/challenge", Purpose::Session, challenge_host},
    {"POST /api/me/hosts", Purpose::Session, register_host},
    {"POST /api/me/hosts/*/presence", kAnyone, host_presence},
    {"POST /api/me/hosts/*/trust-snapshot", kAnyone, trust_snapshot},
    {"POST /api/me/hosts/*/enrollment-binding", kAnyone, enrollment_binding},

    {"POST /api/me/controllers/challenge", Purpose::Session, challenge_controller},
    {"POST /api/me/controllers", Purpose::Session, register_controller},
    {"GET /api/me/controller-requests", Purpose::Session, controller_requests},
    {"POST /api/me/controller-requests/challenge", Purpose::Session, challenge_controller},
    {"POST /api/me/controller-requests", Purpose::Session, request_controller},
    {"POST /api/me/controller-requests/*/approve", Purpose::Session, approve_controller},
    {"GET /api/me/device-grants", Purpose::Session, device_grants},
    {"POST /api/me/device-grants/challenge", Purpose::Session, challenge_device},
    {"POST /api/me/device-grants", Purpose::Session, request_device_grant},
    {"POST /api/me/device-grants/*/approve", Purpose::Session, approve_device_grant},
    {"POST /api/me/device-grants/*/reject", Purpose::Session, reject_device_grant},
};

std::string_view path_of(const HttpServer::Request& request) {
    return std::string_view(request.target).substr(0, request.target.find('?'));
}

/// Returns the id in place of the route's "*", or an empty string if the route has none. Returns std::nullopt
/// if the request doesn't match the route.
std::optional<std::string> match(std::string_view route, std::string_view request) {
    const std::size_t star = route.find('*');
    if (star == std::string_view::npos)
        return route == request ? std::optional<std::string>("") : std::nullopt;
    const std::string_view before = route.substr(0, star), after = route.substr(star + 1);
    if (request.size() <= before.size() + after.size() || !request.starts_with(before) ||
        !request.ends_with(after))
        return std::nullopt;
    const std::string_view id = request.substr(star, request.size() - before.size() - after.size());
    return id.find('/') == std::string_view::npos ? std::optional(std::string(id)) : std::nullopt;
}

std::string bearer_token(const HttpServer::Request& request) {
    const auto header = request.headers.find("authorization");
    const bool has_one = header != request.headers.end() && header->second.starts_with("Bearer ");
    return has_one ? header->second.substr(7) : "";
}

User& existing_user(State& state, const std::string& email) {
    User* const user = state.user_named(email);
    if (!user) base::end_process("there is no user " + email);
    return *user;
}

}  // namespace

AccountService::AccountService(std::uint16_t port) : state_(std::make_unique<State>()) {
    server_.emplace([this](const auto& request) { return answer(request); }, std::nullopt, port);
}

AccountService::~AccountService() = default;

std::size_t AccountService::request_count(std::string_view path) const {
    const auto requests = server_->requests();
    return static_cast<std::size_t>(
        std::ranges::count_if(requests, [&](const auto& request) { return path_of(request) == path; }));
}

std::string AccountService::add_user(const std::string& email, const std::string& password) {
    std::lock_guard lock(state_lock_);
    return state_->add_user(email, password).id;
}

std::string AccountService::add_user_with_totp(const std::string& email, const std::string& password) {
    std::lock_guard lock(state_lock_);
    User& user = state_->add_user(email, password);
    user.bind_totp(new_totp_secret());
    return user.totp_secret;
}

std::string AccountService::code(const std::string& email) const {
    std::lock_guard lock(state_lock_);
    const User& user = existing_user(*state_, email);
    return totp_code(user.mfa_enabled ? user.totp_secret : user.totp_offer);
}

std::string AccountService::access_id(const std::string& host_id) const {
    std::lock_guard lock(state_lock_);
    return std::ranges::find(state_->hosts, host_id, &account::Host::host_id)->display_id;
}

std::string AccountService::account_number(const std::string& host_id) const {
    std::lock_guard lock(state_lock_);
    const auto host = std::ranges::find(state_->hosts, host_id, &account::Host::host_id);
    return host == state_->hosts.end() ? "" : state_->user(host->account_id).account_number;
}

bool AccountService::lists_as_online(const std::string& host_id) const {
    std::lock_guard lock(state_lock_);
    const auto host = std::ranges::find(state_->hosts, host_id, &account::Host::host_id);
    const bool is_device =
        std::ranges::find(state_->devices, host_id, &account::Device::palvenor_id) != state_->devices.end();
    return is_device && host != state_->hosts.end() && is_online(*host);
}

void AccountService::require_passkey(const std::string& email) {
    std::lock_guard lock(state_lock_);
    existing_user(*state_, email).needs_passkey = true;
}

std::map<std::string, std::string> AccountService::app_settings() {
    return {{"QUILLOMAR_ACCOUNT_SNAPSHOT_VERIFY_PUBKEYS_HEX", KeyHolder(kSigner).hex()}};
}

std::map<std::string, std::string> AccountService::add_host(const std::string& email,
                                                            const crypto::Ed25519PublicKey& key,
                                                            const std::string& name) {
    std::lock_guard lock(state_lock_);
    const User& owner = existing_user(*state_, email);
    const std::string id = crypto::derive_device_id_hex(key);
    state_->add_device(owner, id, name, "linux", base::to_base64(key));
    state_->add_host(owner, id, base::to_hex(key)).device_label = name;
    auto settings = app_settings();
    settings["QUILLOMAR_BACKEND_API_BASE"] = url();
    settings["QUILLOMAR_HOST_ACCOUNT_ID"] = email;
    settings["QUILLOMAR_HOST_ACCOUNT_NUMBER"] = owner.account_number;
    return settings;
}

void AccountService::trust(const std::string& email,
                           const std::vector<crypto::Ed25519PublicKey>& controllers) {
    std::lock_guard lock(state_lock_);
    const std::string owner = existing_user(*state_, email).id;
    std::erase_if(state_->controllers, [&](const auto& known) { return known.account_id == owner; });
    for (const auto& key : controllers) state_->add_controller(owner, base::to_hex(key));
    ++state_->epoch;
}

std::string AccountService::newest_device() const {
    std::lock_guard lock(state_lock_);
    return state_->grants.back().device_pubkey;
}

void AccountService::issue_grants(bool issue) {
    std::lock_guard lock(state_lock_);
    state_->issues_grants = issue;
}

void AccountService::change_grants(const crypto::Ed25519PublicKey& device, const std::string& status,
                                   base::UtcTime not_after) {
    std::lock_guard lock(state_lock_);
    for (DeviceGrant& grant : state_->grants) {
        if (grant.device_pubkey != base::to_hex(device)) continue;
        grant.status = status;
        grant.not_after = not_after;
    }
    ++state_->epoch;
}

void AccountService::expire_access_tokens() {
    std::lock_guard lock(state_lock_);
    for (auto& [text, token] : state_->tokens) {
        if (token.purpose == Purpose::Session) token.expires = {};
    }
}

void AccountService::set_token_lifetime(std::chrono::seconds life) {
    std::lock_guard lock(state_lock_);
    state_->session_life = life;
}

void AccountService::override_answer(const std::string& requests,
                                     const std::optional<HttpServer::Answer>& answer) {
    std::lock_guard lock(state_lock_);
    overrides_.erase(requests);
    if (answer) overrides_.emplace(requests, *answer);
}

void AccountService::release(const std::string& version, const std::string& min_supported) {
    std::lock_guard lock(state_lock_);
    state_->latest = version;
    state_->min_supported = min_supported;
}

HttpServer::Answer AccountService::answer(const HttpServer::Request& request) {
    std::lock_guard lock(state_lock_);
    const std::string request_line = request.method + " " + std::string(path_of(request));
    for (const auto& [requests, answer] : overrides_) {
        if (::fnmatch(requests.c_str(), request_line.c_str(), 0) == 0) return answer;
    }
    for (const Route& route : kRoutes) {
        const auto id = match(route.request, request_line);
        if (!id) continue;
        Call call{request, *id};
        if (route.purpose) {
            call.user = state_->owner_of(bearer_token(request), *route.purpose);
            if (!call.user) return refusal(401, "token_expired");
        }
        const Result result = route.handler(*state_, call);
        return result ? *result : result.error();
    }
    return refusal(404, "not_found");
}

}  // namespace quillomar::testing
