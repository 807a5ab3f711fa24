#include "host/passwords/auth_config.h"

#include <fcntl.h>
#include <gmock/gmock.h>

#include <sstream>

#include "base/clock.h"
#include "host/passwords/host_auth.h"
#include "host/passwords/one_time_codes.h"
#include "host/passwords/password_hash.h"
#include "host/service/state_files.h"
#include "host/trust/testing/account.h"

namespace quillomar::host {
namespace {

namespace fs = std::filesystem;
using namespace std::string_literals;
using testing::Json;

class AuthConfig : public ::testing::Test {
 protected:
    /// Returns the printed line or the error message.
    static std::string run(const std::vector<std::string>& arguments, const std::string& input = "") {
        std::istringstream stream(input);
        auto line = run_auth_config(arguments, stream);
        return line ? *line : line.error();
    }

    testing::HostState state;
};

TEST_F(AuthConfig, ShowsTheEffectiveSettings) {
    EXPECT_EQ(run({}),
              R"({"mode":"account_trust","one_time_active":0,"password_set":false,"source":"default"})");
    state.environment.set("QUILLOMAR_HOST_AUTH_PASSWORD_PHC", " $argon2id$ ");
    EXPECT_EQ(run({"show"}),
              R"({"mode":"permanent_password","one_time_active":0,"password_set":true,"source":"env"})");
    for (const char* broken :
         {"{", R"({"version":1,"mode":"permanent_password"})", R"({"version":1,"mode":"open"})"}) {
        state.write("host_auth.json", broken);
        EXPECT_EQ(
            run({"show"}),
            R"({"mode":"account_trust","one_time_active":0,"password_set":false,"source":"invalid-file"})")
            << broken;
        EXPECT_FALSE(load_host_auth_config().accepts_passwords());
    }
}

TEST_F(AuthConfig, StoresThePasswordAsAHash) {
    EXPECT_EQ(run({"set-mode", "permanent_password"}, "1234567\n"),
              "The password needs at least 8 characters");
    EXPECT_EQ(run({"set-mode", "permanent_password"}), "The password needs at least 8 characters");
    EXPECT_FALSE(fs::exists(state.file("host_auth.json")));
    EXPECT_EQ(run({"set-mode", "permanent_password"}, " пароль1\r\nmore"),
              R"({"mode":"permanent_password","ok":true,"password_set":true})");

    EffectiveHostAuth auth = load_host_auth_config();
    EXPECT_TRUE(auth.accepts_passwords());
    EXPECT_THAT(*auth.password_phc,
                ::testing::MatchesRegex(
                    R"(\$argon2id\$v=19\$m=19456,t=2,p=1\$[+/A-Za-z0-9]{22}\$[+/A-Za-z0-9]{43})"));
    EXPECT_TRUE(verify_phc_string(bytes_of(" пароль1"), *auth.password_phc));
    EXPECT_FALSE(verify_phc_string(bytes_of("пароль1"), *auth.password_phc));
    EXPECT_FALSE(verify_phc_string(bytes_of(" пароль1"), ""));
    EXPECT_EQ(state.read("host_auth.json"),
              "{\n  \"version\": 1,\n  \"mode\": \"permanent_password\",\n  "
              "\"password_phc\": \"" +
                  *auth.password_phc + "\"\n}");
    EXPECT_EQ(fs::status(state.file("host_auth.json")).permissions(),
              fs::perms::owner_read | fs::perms::owner_write);

    EXPECT_EQ(run({"set-mode", "account_trust"}),
              R"({"mode":"account_trust","ok":true,"password_set":false})");
    EXPECT_EQ(state.read("host_auth.json"), "{\n  \"version\": 1,\n  \"mode\": \"account_trust\"\n}");
}

TEST_F(AuthConfig, IssuesCodesThatExpire) {
    EXPECT_EQ(run({"issue-otc"}), "The mode is account_trust, not one_time: call set-mode one_time first");
    run({"set-mode", "one_time"});
    struct Case {
        const char* option;
        std::uint64_t ttl_secs;
    };
    for (const Case& c : {Case{"--unknown", 600},
                          {"--ttl-secs=5", 30},
                          {"--ttl-secs=+700", 700},
                          {"--ttl-secs=99999", 3600}}) {
        Json issued = Json::parse(run({"issue-otc", c.option}));
        EXPECT_EQ(issued.at("ttl_secs"), c.ttl_secs);
        EXPECT_GT(issued.at("expires_at_ms"), base::unix_time_ms() + c.ttl_secs * 1000 - 60'000 / 2);
        auto codes = load_one_time_codes(one_time_codes_path().value()).value();
        EXPECT_TRUE(take_matching(codes, bytes_of(issued.at("code").get<std::string>())));
    }
    EXPECT_EQ(Json::parse(run({}))["one_time_active"], 4);
    auto codes = load_one_time_codes(one_time_codes_path().value()).value();
    codes.front().expires_at_ms += 24 * 3'600'000;  // issued while the clock was a day ahead
    EXPECT_TRUE(save_one_time_codes(one_time_codes_path().value(), codes));
    EXPECT_EQ(Json::parse(run({}))["one_time_active"], 3);
    for (const char* wrong : {"", "-5", "+", "5 "}) {
        EXPECT_EQ(run({"issue-otc", "--ttl-secs="s + wrong}), "--ttl-secs is not a number: "s + wrong);
    }
    run({"set-mode", "one_time"});
    EXPECT_EQ(state.read("one_time_codes.json"), R"({"version":1,"codes":[]})");
}

TEST_F(AuthConfig, IssuesACodeIfTheOldOnesAreDamaged) {
    run({"set-mode", "one_time"});
    EXPECT_TRUE(write_private_file_atomic(one_time_codes_path().value(), {}));
    const Json issued = Json::parse(run({"issue-otc"}));
    auto codes = load_one_time_codes(one_time_codes_path().value()).value();
    EXPECT_TRUE(take_matching(codes, bytes_of(issued.at("code").get<std::string>())));
}

TEST_F(AuthConfig, KeepsTheOldCodesIfTheyCantBeReadAtTheMoment) {
    run({"set-mode", "one_time"});
    run({"issue-otc"});
    const fs::path codes = one_time_codes_path().value(), hidden = state.file("hidden");
    fs::rename(codes, hidden);
    fs::create_symlink(codes, codes);
    EXPECT_THAT(run({"issue-otc"}), ::testing::StartsWith("Cannot read " + codes.string()));
    fs::rename(hidden, codes);
    EXPECT_EQ(Json::parse(run({}))["one_time_active"], 1);
}

TEST_F(AuthConfig, ReportsInvalidArguments) {
    EXPECT_EQ(run({"Show"}), "auth-config has no subcommand Show (show|set-mode|issue-otc)");
    EXPECT_EQ(run({"set-mode"}), "usage: auth-config set-mode <account_trust|permanent_password|one_time>");
    EXPECT_EQ(run({"set-mode", "x"}), "There is no mode x (account_trust|permanent_password|one_time)");
    state.environment.unset("HOME");
    EXPECT_EQ(run({"set-mode", "one_time"}), "HOME is not set");
    state.environment.set("LANGUAGE", "zh_CN");
    EXPECT_EQ(run({"set-mode", "one_time"}), "未设置 HOME 环境变量");
    state.environment.set("LANGUAGE", "zh_TW");
    EXPECT_EQ(run({"set-mode", "one_time"}), "未設定 HOME 環境變數");
}

TEST_F(AuthConfig, TakesOverAnAbandonedLock) {
    const fs::path file = state.file("host_auth.json");
    const fs::path lock_file = state.file(".host_auth.json.lock");
    {
        auto lock = lock_state_file(file).value();
        EXPECT_EQ(run({"set-mode", "one_time"}), "Timed out while locking " + lock_file.string());
    }
    EXPECT_FALSE(fs::exists(lock_file));
    state.write(".host_auth.json.lock", "");
    fs::last_write_time(lock_file, fs::file_time_type::clock::now() - 11s);
    EXPECT_EQ(run({"set-mode", "one_time"}), R"({"mode":"one_time","ok":true,"password_set":false})");
    EXPECT_FALSE(fs::exists(lock_file));
}

}  // namespace
}  // namespace quillomar::host
