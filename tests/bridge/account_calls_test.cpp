#include <gmock/gmock.h>

#include "account_service.h"
#include "base/testing/environment.h"
#include "base/testing/temporary_folder.h"
#include "client_library.h"
#include "program.h"
#include "totp.h"

namespace quillomar::testing {
namespace {

namespace call = bridge::call;
using bridge::AccountSession;

constexpr const char* kEmail = "ada@example.com";
constexpr const char* kPassword = "correct horse";
const std::optional<std::string> kNone;

const ClientLibrary& library = ClientLibrary::loaded();

template <typename Call, typename... Arguments>
auto ask(Arguments&&... arguments) {
    return library.ask<Call>(std::forward<Arguments>(arguments)...).value();
}

class AccountCalls : public ::testing::Test {
 protected:
    AccountCalls() { environment.set("HOME", folder.path()); }

    TemporaryFolder folder;
    ScopedEnvironment environment;
    const std::string saved = folder / "support/account-session.json";
};

TEST_F(AccountCalls, UserSignsInAndStaysSignedIn) {
    AccountService service;
    const std::string id = service.add_user(kEmail, kPassword);
    EXPECT_EQ(ask<call::account_start_totp_login>(service.url(), kEmail, "wrong", true).error->code,
              "invalid_credentials");
    const auto first = ask<call::account_start_totp_login>(service.url(), kEmail, kPassword, true).challenge;
    ASSERT_EQ(first->state, bridge::TotpLoginState::Unbound);
    const auto setup = ask<call::account_totp_enroll>(service.url(), first->access_token).setup;
    const auto code = [&] { return totp_code(setup->secret); };
    const auto activated =
        ask<call::account_totp_activate>(service.url(), first->access_token, code(), kNone).session;
    EXPECT_EQ(activated->user->id, id);
    const auto next = ask<call::account_start_totp_login>(service.url(), kEmail, kPassword, true).challenge;
    EXPECT_EQ(next->state, bridge::TotpLoginState::Pending2Fa);
    EXPECT_EQ(ask<call::account_totp_verify>(service.url(), next->access_token, "000", kNone).error->code,
              "totp_invalid");
    const AccountSession session =
        ask<call::account_totp_verify>(service.url(), next->access_token, code(), kNone).session.value();

    // The session is saved, its tokens are renewed without the user interface, and the new tokens are loaded.
    EXPECT_FALSE(ask<call::account_save_session>(session, saved).error);
    service.expire_access_tokens();
    EXPECT_FALSE(ask<call::account_list_devices>(session).error);
    const auto restored = ask<call::account_load_session>(saved);
    EXPECT_FALSE(restored.error);
    EXPECT_NE(restored.session->access_token, session.access_token);
    const auto renewed = ask<call::account_refresh>(session).session;
    EXPECT_NE(renewed->access_token, restored.session->access_token)
        << "the saved token may have expired, too";
    EXPECT_EQ(ask<call::account_load_session>(saved).session, renewed);
    EXPECT_FALSE(ask<call::account_change_password>(session, kPassword, "battery staple").error);

    // Another process can't use the saved login at the same time.
    e2e::Program other({BRIDGE_PROGRAM, "account_load_session", R"({"path":")" + saved + "\"}"});
    EXPECT_TRUE(other.line_with("another_instance_running"));

    const std::int64_t key_session = ask<call::trust_controller_key_session>();
    EXPECT_FALSE(ask<call::account_logout>(session).error);
    EXPECT_GT(ask<call::trust_controller_key_session>(), key_session) << "unlocked keys are forgotten";
    EXPECT_EQ(ask<call::account_refresh>(session).error->code, "token_expired");
    EXPECT_FALSE(ask<call::account_save_session>(AccountSession{service.url()}, saved).error);
    EXPECT_EQ(ask<call::account_load_session>(saved), bridge::AccountSessionResult());
}

TEST_F(AccountCalls, ComputerAndItsKeysAreAddedToTheAccount) {
    AccountService service;
    const std::string secret = service.add_user_with_totp(kEmail, kPassword);
    const AccountSession session =
        ask<call::account_login>(service.url(), kEmail, kPassword, totp_code(secret), true, kNone)
            .session.value();

    const auto host =
        ask<call::client_identity_load_or_create>(folder / ".quillomar/host.key").identity.value();
    EXPECT_EQ(ask<call::account_register_host>(session, host, "desk", true).error->code,
              "host_registration_totp_required");
    const auto registered = ask<call::account_register_host_with_totp>(session, host, "desk", true,
                                                                       " " + totp_code(secret) + " ");
    EXPECT_EQ(registered.host->host_id, host.device_id);
    EXPECT_THAT(registered.host->created_at, ::testing::EndsWith("+00:00"));
    bridge::ClientIdentity short_key = host;
    short_key.secret_key.pop_back();
    EXPECT_EQ(ask<call::account_register_host>(session, short_key, "desk", true).error->message,
              "secret_key length must be 32, got 31");

    const auto device =
        ask<call::account_register_device>(session, "not this one", "desk", "macos", kNone, "4.1.36").device;
    EXPECT_EQ(device->palvenor_id, host.device_id);
    const auto devices = ask<call::account_list_devices>(session).devices;
    ASSERT_EQ(devices.size(), 1u);
    EXPECT_TRUE(devices[0].host_online);
    EXPECT_TRUE(ask<call::account_can_connect>(session, devices[0].id).value);
    EXPECT_EQ(ask<call::account_can_connect>(session, "nobody's").error->code, "not_found");
    EXPECT_EQ(ask<call::account_register_controller>(session, host, kNone).controller->account_id,
              session.user->id);

    const auto key = ask<call::trust_generate_controller_key>(session.user->id, "laptop").summary;
    const auto ticket = ask<call::trust_controller_key_session>();
    const auto enrollment = ask<call::trust_enroll_controller_key>(session, "laptop", ticket).enrollment;
    EXPECT_EQ(enrollment->controller_pubkey, key->controller_raw_pubkey_hex);
    EXPECT_TRUE(ask<call::trust_enroll_controller_key>(session, "laptop", ticket).reused_marker);
    EXPECT_EQ(ask<call::trust_approve_controller_request>(session, enrollment->request_id, "ALL_HOSTS",
                                                          std::vector<std::string>(), totp_code(secret))
                  .error,
              std::nullopt);
    EXPECT_EQ(ask<call::trust_refresh_controller_enrollment_status>(session).enrollment->status, "APPROVED");
    EXPECT_EQ(ask<call::trust_local_status>().status->enrollment->status, "APPROVED");
}

TEST_F(AccountCalls, InvalidTruncatedOrHostileRepliesAreErrors) {
    struct Case {
        HttpServer::Answer answer;
        std::string code;
    };
    const std::string item = R"({"id":"1","palvenor_id":"1","hostname":"h","os":"x","status":"ARCHIVED"})";
    const Case cases[] = {
        {{.raw = "HTTP/1.1 200 OK\r\nContent-Length: 100\r\n\r\n{\"items\":["}, "network"},
        {{.raw = "HTTP/1.1 200 OK\r\nContent-Length: 99999999999\r\n\r\n{"}, "network"},
        {{.raw = std::string(100, '\0')}, "network"},
        {{.raw = "\r\n"}, "network"},
        {{.body = ""}, "decode_error"},
        {{.body = R"({"items":[)" + item + "]}"}, "decode_error"},
        {{.body = std::string(100'000, '[')}, "decode_error"},
        {{.body = R"({"items":[],"items":[]})"}, "decode_error"},
        {{.status = 302, .headers = "Location: http://127.0.0.1:1/\r\n"}, "server_error"},
        {{.status = 403, .body = R"({"error":"\u001b[2Jx"})"}, "forbidden"},
        {{.status = 500, .body = R"({"message":"recovery_expired"})"}, "recovery_expired"},
    };
    HttpServer::Answer answer;
    HttpServer service([&](const auto&) { return answer; });
    const AccountSession session{service.url(), "access", "refresh"};
    for (const Case& one : cases) {
        answer = one.answer;
        const auto result = ask<call::account_list_devices>(session);
        ASSERT_TRUE(result.error) << one.code;
        EXPECT_EQ(result.error->code, one.code) << result.error->message;
        const auto device = ask<call::account_register_device>(session, "", "desk", "macos", kNone, "4.1.36");
        EXPECT_EQ(device.error->code, one.code) << device.error->message;
        EXPECT_EQ(ask<call::account_check_for_update>(session).status, "unknown");
    }
    answer.body = std::string(70'000, ' ');
    EXPECT_EQ(ask<call::account_check_for_update>(session).status, "unknown");
}

TEST_F(AccountCalls, SlowServiceDoesntBlockOtherCalls) {
    AccountService service;
    service.release("4.2.1", "4.0.0");
    std::optional<HttpServer> slow([](const auto&) { return HttpServer::Answer{.never = true}; });
    Bytes arguments;
    base::pack(arguments, AccountSession{slow->url(), "access", "refresh"});
    const std::int64_t waiting = library.begin(call::account_list_devices::kNumber, arguments);
    const auto update = ask<call::account_check_for_update>(AccountSession{service.url()});
    EXPECT_EQ(update.latest_version, "4.2.1");
    slow.reset();
    EXPECT_TRUE(library.finish(waiting));
}

}  // namespace
}  // namespace quillomar::testing
