#include <gtest/gtest.h>

#include <fstream>

#include "app/core/account/account_session_manager.h"
#include "app/core/testing/fake_library.h"
#include "app/core/testing/result.h"
#include "base/environment.h"
#include "base/testing/http_server.h"
#include "base/testing/temporary_folder.h"

namespace quillomar::app::testing {
namespace {

using quillomar::testing::HttpServer;
using quillomar::testing::TemporaryFolder;

class SessionRestoreTest : public ::testing::Test {
 protected:
    SessionRestoreTest() {
        base::set_data_home(home.path());
        account.service.origin = server.url();
    }
    ~SessionRestoreTest() override { base::set_data_home(std::nullopt); }

    bridge::AccountSession stored(const std::string& user) const {
        return {.base_url = server.url(),
                .access_token = "old",
                .refresh_token = "again",
                .user = {{.id = user, .email = "saved@example.com", .display_name = {}}}};
    }
    /// Returns the error that the start page shows, or an empty string.
    QString restore(const bridge::AccountSessionResult& loaded) {
        library.answer<call::account_load_session>(loaded);
        const auto restored = result(account.restore_account_session_once());
        return restored ? QString() : restored.error().text.to_string();
    }
    std::size_t saves() const { return library.calls<call::account_save_session>().size(); }

    TemporaryFolder home;
    HttpServer::Answer answer = {.body = R"({"id":"ada","email":"new@example.com"})"};
    HttpServer server{[this](const HttpServer::Request& request) {
        const bool expired = answer.status == 401 && request.headers.at("authorization") == "Bearer new";
        return expired ? HttpServer::Answer{.body = R"({"id":"ada","email":"new@example.com"})"} : answer;
    }};
    FakeLibrary library;
    AccountSessionManager account{library};
};

TEST_F(SessionRestoreTest, DoesntWaitForTheService) {
    answer = {.never = true};
    EXPECT_EQ(restore({.session = stored("ada")}), "");
    EXPECT_EQ(*account.session(), stored("ada"));
}

TEST_F(SessionRestoreTest, UpdatesTheProfile) {
    library.answer<call::account_save_session>({});
    EXPECT_EQ(restore({.session = stored("ada")}), "");
    EXPECT_TRUE(wait_until([&] { return saves() == 1; }));
    EXPECT_EQ(account.profile()->email, "new@example.com");
    EXPECT_EQ(account.session()->access_token, "old");
    EXPECT_EQ(std::get<0>(library.calls<call::account_save_session>()[0]), *account.session());
}

TEST_F(SessionRestoreTest, RenewsExpiredTokens) {
    answer = {.status = 401, .body = R"({"error":"token_expired"})"};
    bridge::AccountSession renewed = stored("ada");
    renewed.access_token = "new";
    library.answer<call::account_refresh>({.session = renewed});
    library.answer_always<call::account_save_session>({});
    EXPECT_EQ(restore({.session = stored("ada")}), "");
    EXPECT_TRUE(wait_until([&] { return account.profile()->email == "new@example.com"; }));
    EXPECT_EQ(account.session()->access_token, "new");
}

TEST_F(SessionRestoreTest, KeepsTheStoredProfileIfTheServiceFails) {
    answer = {.status = 503, .body = ""};
    EXPECT_EQ(restore({.session = stored("ada")}), "");
    EXPECT_TRUE(wait_until([&] { return !server.requests().empty(); }));
    EXPECT_EQ(account.profile()->email, "saved@example.com");
}

TEST_F(SessionRestoreTest, SavesNothingIfTheUserIsUnknown) {
    for (const HttpServer::Answer& useless :
         {HttpServer::Answer{.status = 503}, HttpServer::Answer{.body = "{}"}}) {
        answer = useless;
        EXPECT_EQ(restore({.session = stored(" ")}), "");
        EXPECT_FALSE(result(account.require_profile()));
        EXPECT_EQ(*account.session(), stored(" "));
    }
    EXPECT_EQ(saves(), 0);
}

TEST_F(SessionRestoreTest, StopsIfTheUserSignsOutDuringTheRestore) {
    library.answer<call::account_load_session>({.session = stored("ada")});
    auto restored = account.restore_account_session_once();
    account.local_sign_out();
    EXPECT_TRUE(result(restored));
    EXPECT_FALSE(account.session());
}

TEST_F(SessionRestoreTest, ReportsProblemsWithTheSavedLogin) {
    const std::string mark = "[legacy_totp_seed_found]";
    const struct {
        std::string code, message;
        QString shown;  // empty if the user just has to sign in again
        bool rebind;
    } cases[] = {
        {"another_instance_running", "", "in another window", false},
        {"session_lock_unavailable", "", "account-session.json", false},
        {"session_file_removed", "", "", false},
        {"decode_error", "", "", false},
        {"bridge_call_failed", "no library", "no library", false},
        {"session_file_not_removed", "", "A login file of an older version", false},
        {"session_store_inaccessible", mark + " locked " + mark, "Details: locked", true},
    };
    for (const auto& one : cases) {
        const QString shown = restore({.error = {{{}, one.code, one.message}}});
        EXPECT_EQ(shown.isEmpty(), one.shown.isEmpty()) << one.code;
        EXPECT_TRUE(shown.contains(one.shown)) << shown.toStdString();
        EXPECT_FALSE(shown.contains("legacy_totp"));
        EXPECT_FALSE(account.session());
        EXPECT_EQ(account.totp_rebind_required(), one.rebind) << one.code;
    }
}

TEST_F(SessionRestoreTest, RemembersThatTotpMustBeSetUpAgain) {
    const auto marker =
        home / "Library/Application Support/Quillomar/account-session.json.totp-rebind-required";
    std::filesystem::create_directories(marker.parent_path());
    std::ofstream(marker) << "1";
    restore({});
    EXPECT_TRUE(account.totp_rebind_required());
    account.acknowledge_totp_rebind();
    EXPECT_FALSE(account.totp_rebind_required());
    EXPECT_FALSE(exists(marker));

    library.answer<call::account_save_session>({});
    restore({.session = stored("ada"), .error = {{{}, "legacy_totp_seed_scrubbed", ""}}});
    EXPECT_TRUE(account.session());
    EXPECT_TRUE(account.totp_rebind_required());
}

}  // namespace
}  // namespace quillomar::app::testing
