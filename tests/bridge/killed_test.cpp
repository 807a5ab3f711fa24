#include <gmock/gmock.h>

#include <random>

#include "account_service.h"
#include "base/testing/environment.h"
#include "base/testing/temporary_folder.h"
#include "program.h"

namespace quillomar::testing {
namespace {

using e2e::Program;
using ::testing::HasSubstr;

/// Runs the client library in a process that is killed at random moments.
class KilledLibrary : public ::testing::Test {
 protected:
    KilledLibrary() { environment_.set("HOME", folder_.path()); }

    std::string path() const { return folder_ / "support/account-session.json"; }

    TemporaryFolder folder_;
    ScopedEnvironment environment_;
};

TEST_F(KilledLibrary, LosesNeitherLoginNorKeysNorTrust) {
    const auto save = [&](const std::string& token) {
        return R"(account_save_session {"session":{"base_url":"http://127.0.0.1:1","access_token":")" +
               token + R"("},"path":")" + path() + "\"}";
    };
    const auto latch = [](int epoch) {
        return R"(trust_import_latch {"latch":{"account_id":"a","snapshot_epoch":)" + std::to_string(epoch) +
               R"(,"last_trust_snapshot_sha256":")" + std::string(64, '0') + "\"}}";
    };
    {
        Program first({BRIDGE_PROGRAM});
        first.send_line(R"(trust_generate_controller_key {"account_id":"a","device_label":"laptop"})");
        EXPECT_TRUE(first.line_with("summary"));
        first.send_line(save("token-0"));
        EXPECT_TRUE(first.line_with("{}"));
    }
    std::mt19937 random(1);
    int epoch = 0, accepted = 0;
    for (int round = 0; round < 6; ++round) {
        Program killed({BRIDGE_PROGRAM});
        int next_accepted = epoch;
        for (int i = 0; i < 40; ++i) {
            killed.send_line(save("token-" + std::to_string(i)));
            killed.send_line(latch(++epoch));
            killed.send_line("trust_migrate_controller_key_to_session_custody");
        }
        for (unsigned i = random() % 60; i > 0; --i) {
            const auto line = killed.next_line();
            ASSERT_TRUE(line);
            EXPECT_THAT(*line, ::testing::Not(HasSubstr("error")));
            if (line->find("accepted") != std::string::npos) accepted = ++next_accepted;
        }
        std::this_thread::sleep_for(std::chrono::microseconds(random() % 3000));
        killed.kill();

        Program next({BRIDGE_PROGRAM});
        next.send_line(R"(account_load_session {"path":")" + path() + "\"}");
        EXPECT_THAT(next.next_line().value_or(""), HasSubstr(R"("access_token":"token-)"));
        next.send_line("key = trust_controller_key_session");
        next.next_line();
        next.send_line(
            R"(trust_sign_device_pop {"account_id":"a","challenge":"c","controller_key_session":"$key"})");
        EXPECT_THAT(next.next_line().value_or(""), HasSubstr("signature"));
        next.send_line("trust_local_status");
        const std::string status = next.next_line().value_or("");
        const std::size_t at = status.find(R"("snapshot_epoch":)");
        if (accepted == 0 && at == std::string::npos) continue;
        ASSERT_NE(at, std::string::npos) << status;
        EXPECT_GE(std::stoi(status.substr(at + 17)), accepted) << "accepted data must not be lost";
    }
}

}  // namespace
}  // namespace quillomar::testing
