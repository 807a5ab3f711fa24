#include <gmock/gmock.h>

#include <nlohmann/json.hpp>

#include "account_service.h"
#include "authenticator.h"
#include "base/base64.h"
#include "base/http.h"
#include "client/account/registration.h"
#include "client/testing/in_memory_controller_key.h"
#include "crypto/identifiers.h"
#include "host/admission/trust_worker.h"
#include "host/trust/host_identity.h"
#include "host/trust/testing/account.h"
#include "host/trust/trusted_controllers.h"
#include "service_answers.h"

/// Tests the account service's replies to requests that the app sends directly.
namespace quillomar::testing {
namespace {

using ::testing::HasSubstr;

constexpr const char* kEmail = "ada@example.com";
constexpr const char* kPassword = "correct horse";

/// The status and the content of a reply.
struct Reply {
    int status = 0;
    Json body = {};
    std::string text = {};
    std::string location = {};

    std::string error() const { return body.value("error", ""); }
};

class ServiceTest : public ::testing::Test {
 protected:
    /// `request` consists of method and path, such as "GET /api/me".
    Reply ask(const std::string& request, const Json& body = nullptr) {
        return send(request, body.is_null() ? "" : body.dump(), "application/json");
    }
    Reply send(const std::string& request, const std::string& body, const std::string& type) {
        const std::size_t space = request.find(' ');
        base::HttpRequest asked{.method = request.substr(0, space),
                                .url = service.url() + request.substr(space + 1),
                                .body = body,
                                .content_type = type,
                                .timeout = 5s};
        if (!token.empty()) asked.headers.push_back({"Authorization", "Bearer " + token});
        const auto reply = http.send(asked);
        if (!reply) return {};
        Reply result{reply->status, Json::parse(reply->body, nullptr, false), reply->body};
        for (const auto& header : reply->headers) {
            if (header.name == "Location" || header.name == "location") result.location = header.value;
        }
        return result;
    }
    static Json with_version(Json body) {
        body["clientVersion"] = "4.1.36";
        body["os"] = "macos";
        return body;
    }

    /// Signs in. Later requests use the new token. Returns the refresh token.
    std::string sign_in(const std::string& email) {
        const Json login = with_version({{"email", email},
                                         {"password", kPassword},
                                         {"mfa_code", service.code(email)},
                                         {"rememberMe", true}});
        return signed_in(ask("POST /api/auth/login", login).body);
    }
    std::string signed_in(const Json& answer) {
        token = answer.value("access_token", "");
        return answer.value("refresh_token", "");
    }

    AccountService service;
    const std::string secret = service.add_user_with_totp(kEmail, kPassword);
    base::HttpClient http;
    std::string token;
};

TEST_F(ServiceTest, TokenExpiresAndHasOnePurpose) {
    EXPECT_EQ(ask("GET /api/me").status, 401);
    const std::string refresh = sign_in(kEmail);
    EXPECT_EQ(ask("GET /api/me").body["user"]["email"], kEmail);
    EXPECT_EQ(ask("POST /api/auth/totp/enroll").error(), "token_expired") << "the token has another purpose";

    service.expire_access_tokens();
    EXPECT_EQ(ask("GET /api/me").error(), "token_expired");
    const Json renewal = with_version({{"refresh_token", refresh}});
    const std::string newer = signed_in(ask("POST /api/auth/refresh", renewal).body);
    EXPECT_EQ(ask("GET /api/me").status, 200);
    EXPECT_EQ(ask("POST /api/auth/refresh", renewal).error(), "invalid_refresh_token")
        << "a refresh token is valid only once";

    const std::string here = token;
    sign_in(kEmail);  // another computer
    EXPECT_EQ(ask("POST /api/auth/logout", {{"refresh_token", nullptr}}).status, 200);
    token = here;
    EXPECT_EQ(ask("GET /api/me").status, 401) << "signing out ends all sessions";
    EXPECT_EQ(ask("POST /api/auth/refresh", with_version({{"refresh_token", newer}})).status, 401);

    service.release("4.3.0", "4.2.0");
    EXPECT_EQ(ask("POST /api/auth/login", with_version({{"email", kEmail}})).error(),
              "client_version_unsupported");
}

TEST_F(ServiceTest, TestsCanMakeRequestsFail) {
    sign_in(kEmail);
    service.override_answer("GET /api/me/*", account::refusal(503, "busy"));
    EXPECT_EQ(ask("GET /api/me/hosts").error(), "busy");
    EXPECT_EQ(ask("GET /api/me").status, 200);
    service.override_answer("GET /api/me/*", std::nullopt);
    EXPECT_EQ(ask("GET /api/me/hosts").status, 200);

    service.override_answer("*", HttpServer::Answer{.never = true});
    const auto nothing = http.send({.url = service.url() + "/api/me", .timeout = 50ms});
    EXPECT_EQ(nothing.error().kind, base::HttpError::Kind::Timeout);
}

TEST_F(ServiceTest, ComputerIsFoundByItsDisplayId) {
    const std::string host_id = crypto::derive_device_id_hex(KeyHolder(1).key);
    service.add_host(kEmail, KeyHolder(1));
    sign_in(kEmail);
    const Json hosts = ask("GET /api/me/hosts").body["items"];
    ASSERT_EQ(hosts.size(), 1u);
    EXPECT_EQ(hosts[0]["hostId"], host_id);
    const std::string number = hosts[0]["displayId"];
    EXPECT_THAT(number, ::testing::MatchesRegex("[1-9][0-9]{7}"));
    EXPECT_EQ(ask("GET /api/me/hosts/by-display-id/" + number).body["hostId"], host_id);

    EXPECT_EQ(ask("GET /api/me/devices").body["items"][0]["connectableHostId"], host_id);

    service.add_user_with_totp("bob@example.com", kPassword);
    sign_in("bob@example.com");
    EXPECT_EQ(ask("GET /api/me/hosts/by-display-id/" + number).error(), "host_not_found");
    EXPECT_TRUE(ask("GET /api/me/hosts").body["items"].empty());
}

/// A computer that requests permission to control the account's hosts.
class GrantTest : public ServiceTest {
 protected:
    GrantTest() { sign_in(kEmail); }

    Reply request() {
        const Json asked = ask("POST /api/me/device-grants/challenge", {{"device_pubkey", key}}).body;
        const std::string account = ask("GET /api/me").body["user"]["id"];
        const auto proof = client::sign_device_pop(device, account, asked["challenge"].get<std::string>());
        EXPECT_EQ(asked["signature_message"], proof->message);
        return ask("POST /api/me/device-grants", {{"device_pubkey", key},
                                                  {"challenge_id", asked["challenge_id"]},
                                                  {"signature", proof->signature},
                                                  {"device_label", "laptop"}});
    }
    Reply decide(const std::string& id, const std::string& decision, const std::string& code) {
        return ask("POST /api/me/device-grants/" + id + "/" + decision, {{"totp_code", code}});
    }
    Json grant() {
        const Json grants = ask("GET /api/me/device-grants?device_pubkey=" + key).body["items"];
        return grants.empty() ? Json() : grants.back();
    }

    const InMemoryControllerKey device{KeyHolder(5).seed};
    const std::string key = KeyHolder(5).hex();
};

TEST_F(GrantTest, HostAdmitsAnApprovedDevice) {
    HostState home;
    const auto identity =
        std::make_shared<const transport::DeviceIdentity>(host::load_host_identity().value());
    for (const auto& [name, value] : service.add_host(kEmail, identity->public_key))
        home.environment.set(name, value);
    host::TrustWorker worker(
        std::make_shared<const host::AccountService>(service.url(), kEmail, identity, 10s),
        {{KeyHolder(AccountService::kSigner).key}, kEmail, "10000001"},
        std::make_shared<host::HostAdmission>());
    const auto is_admitted = [&] {
        worker.sync();
        const auto trusted = host::current_trusted_controllers().value();
        return std::ranges::count(trusted, KeyHolder(5).key, &host::TrustedControllerEntry::key) == 1;
    };

    const std::string id = request().body["request_id"];
    EXPECT_EQ(request().error(), "device_grant_request_conflict");
    EXPECT_FALSE(is_admitted());
    EXPECT_EQ(decide(id, "approve", "12345x").error(), "invalid_totp_code");
    service.issue_grants(false);
    EXPECT_EQ(decide(id, "approve", service.code(kEmail)).body["status"], "APPROVED_PENDING_APPLY");
    EXPECT_FALSE(is_admitted());
    service.issue_grants(true);
    EXPECT_EQ(decide(id, "approve", service.code(kEmail)).body["status"], "APPROVED_SIGNER_APPLIED");
    EXPECT_EQ(grant()["status"], "APPLIED");
    EXPECT_TRUE(is_admitted());
    EXPECT_EQ(request().body["already_authorized"], true);

    service.change_grants(KeyHolder(5), "REVOKED", {});
    EXPECT_FALSE(is_admitted());
    EXPECT_EQ(request().error(), "device_grant_revoked");
}

TEST_F(GrantTest, RejectsForgedAndRedundantRequests) {
    const Json asked = ask("POST /api/me/device-grants/challenge", {{"device_pubkey", key}}).body;
    const std::string message = asked["signature_message"];
    const Json forged = {{"device_pubkey", key},
                         {"challenge_id", asked["challenge_id"]},
                         {"signature", base::to_base64(KeyHolder(6).sign(bytes_of(message)))}};
    EXPECT_EQ(ask("POST /api/me/device-grants", forged).error(), "invalid_device_pop");
    EXPECT_TRUE(grant().is_null());

    EXPECT_EQ(decide(request().body["request_id"], "reject", service.code(kEmail)).body["status"],
              "REJECTED");
    EXPECT_EQ(request().status, 201) << "a rejected device can request again";

    service.trust(kEmail, {KeyHolder(5)});
    const Reply refused = request();
    EXPECT_EQ(refused.error(), "device_key_is_governance_controller");
    EXPECT_EQ(refused.body["governance_scope"]["all_hosts"], true);
}

TEST_F(GrantTest, SubAccountCanDoWhatItsRoleAllows) {
    const auto add = [&](const std::string& email, const std::string& role, const std::string& password) {
        return ask("POST /api/sub-accounts",
                   {{"email", email}, {"displayName", "Bob"}, {"password", password}, {"tenantRole", role}});
    };
    EXPECT_EQ(add("bob@example.com", "OWNER", kPassword).error(), "invalid_role");
    EXPECT_EQ(add("bob@example.com", "OPERATOR", "short").error(), "weak_password");
    const std::string bob = add("bob@example.com", "OPERATOR", kPassword).body["id"];
    EXPECT_EQ(add("bob@example.com", "OPERATOR", kPassword).error(), "user_exists");
    const std::string owner = token, id = request().body["request_id"];

    // Bob sets up his own second factor.
    const Json login =
        with_version({{"email", "bob@example.com"}, {"password", kPassword}, {"rememberMe", true}});
    signed_in(ask("POST /api/auth/login", login).body);
    ask("POST /api/auth/totp/enroll");
    signed_in(
        ask("POST /api/auth/totp/activate", with_version({{"code", service.code("bob@example.com")}})).body);
    EXPECT_EQ(decide(id, "approve", service.code("bob@example.com")).error(), "tenant_admin_required");
    EXPECT_EQ(add("eve@example.com", "VIEWER", kPassword).error(), "role_ceiling_exceeded");
    EXPECT_EQ(ask("DELETE /api/sub-accounts/" + bob).error(), "ancestor_scope_required");
    const std::string bobs = std::exchange(token, owner);

    EXPECT_EQ(ask("PATCH /api/sub-accounts/" + bob, {{"tenantRole", "ADMIN"}}).body["tenantRole"], "ADMIN");
    EXPECT_EQ(ask("DELETE /api/sub-accounts/" + bob).body["status"], "DISABLED");
    EXPECT_EQ(ask("GET /api/sub-accounts").body["items"][0]["status"], "DISABLED");
    EXPECT_EQ(ask("POST /api/auth/login", login).error(), "account_locked_or_disabled");
    token = bobs;
    EXPECT_EQ(ask("GET /api/me").status, 401);
}

TEST_F(ServiceTest, BrowserSignsInForTheProgramThatOpenedIt) {
    const std::string verifier(43, 'v');
    const auto digest = crypto::default_suite().transcript_hash(bytes_of(verifier));
    const auto page = [&](const std::string& relay) {
        return "/desktop-login?relay=" + base::url_escaped(relay) + "&state=" + std::string(43, 's') +
               "&cc=" + base::to_base64(digest, base::Base64::UrlUnpadded);
    };
    const std::string good = page("http://127.0.0.1:4000/cb");
    EXPECT_EQ(ask("GET " + page("http://example.com/cb")).status, 400)
        << "codes must not be sent to other computers";
    EXPECT_THAT(ask("GET " + good).text, HasSubstr("<form method=\"post\">"));
    const auto submit = [&](const std::string& code) {
        return send("POST " + good, "email=ada%40example.com&password=correct+horse&code=" + code,
                    "application/x-www-form-urlencoded");
    };
    EXPECT_EQ(submit("12345x").status, 403);
    const auto sign_in_with = [&](const std::string& secret_text) {
        const std::string back = submit(service.code(kEmail)).location;
        EXPECT_THAT(back, ::testing::StartsWith("http://127.0.0.1:4000/cb?state=" + std::string(43, 's')));
        return ask(
            "POST /api/auth/desktop/exchange",
            with_version({{"code", back.substr(back.find("code=") + 5)}, {"code_verifier", secret_text}}));
    };
    EXPECT_EQ(sign_in_with(std::string(43, 'w')).error(), "invalid_grant");
    signed_in(sign_in_with(verifier).body);
    EXPECT_EQ(ask("GET /api/me").status, 200);
}

TEST_F(ServiceTest, PasskeyReplacesThePassword) {
    service.require_passkey(kEmail);
    EXPECT_EQ(sign_in(kEmail), "") << "a passkey is required before there is a session";
    const Authenticator authenticator, another;
    const auto answer = [](const std::string& text) { return Json{{"response", Json::parse(text)}}; };
    const std::string options = ask("POST /api/auth/passkey/register/options", Json::object()).text;
    const Json made = answer(authenticator.create(options));
    const Json pending = ask("POST /api/auth/passkey/register/verify", made).body;
    ASSERT_EQ(pending["recovery_codes"].size(), 10u);
    signed_in(pending);
    const auto acknowledge = [&](const Json& code) {
        return ask("POST /api/auth/recovery-codes/acknowledge", with_version({{"recovery_code", code}}));
    };
    EXPECT_EQ(acknowledge("AAAA-AAAA-AAAA").error(), "invalid_recovery_code");
    signed_in(acknowledge(pending["recovery_codes"][3]).body["session"]);
    EXPECT_EQ(ask("GET /api/me").status, 200);

    sign_in(kEmail);
    EXPECT_EQ(token, "") << "the password is no longer accepted";
    const auto use = [&](const Authenticator& one) {
        const std::string asked = ask("POST /api/auth/passkey/login/options", Json::object()).text;
        return ask("POST /api/auth/passkey/login/verify", with_version(answer(one.get(asked))));
    };
    EXPECT_EQ(use(another).error(), "invalid_passkey");
    const Json next = use(authenticator).body;
    EXPECT_EQ(next["state"], "pending-2fa");
    signed_in(next);
    signed_in(ask("POST /api/auth/totp/verify", with_version({{"code", service.code(kEmail)}})).body);
    EXPECT_EQ(ask("GET /api/me").status, 200);
}

}  // namespace
}  // namespace quillomar::testing
