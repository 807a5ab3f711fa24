#include "client/trust/trust_state.h"

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <fstream>

#include "base/files.h"
#include "base/testing/environment.h"
#include "base/testing/temporary_folder.h"
#include "client/trust/trust_errors.h"

namespace quillomar::client {
namespace {

const std::string kKey = "5a512d7075626b65792d763100656432353531392d7261772d763100" + std::string(64, '1');

const std::string kController =
    "controller.account_id=a=b\ncontroller.controller_key_id=k\ncontroller.canonical_controller_pubkey=" +
    kKey +
    "\ncontroller.controller_pubkey_digest=d\ncontroller.created_at_ms=5\n"
    "controller.key_storage_backend=b\ncontroller.non_exportable_private_key_ref=r\n"
    "controller.sealed_blob=00ff\n";

struct TrustStateFile : ::testing::Test {
    TrustStateFile() { environment.set("QUILLOMAR_TRUST_STATE_DIR", path.parent_path()); }

    void write(const std::string& content) {
        std::filesystem::create_directories(path.parent_path());
        std::ofstream(path) << content;
    }
    std::string content() {
        std::ostringstream text;
        text << std::ifstream(path).rdbuf();
        return text.str();
    }
    std::string error_of(const std::string& content) {
        write(content);
        const auto state = trust_state();
        return state ? "none" : state.error().message;
    }

    testing::TemporaryFolder folder;
    testing::ScopedEnvironment environment;
    const std::filesystem::path path = folder / "trust" / "trust-state-v1.txt";
};

TEST_F(TrustStateFile, RoundTrips) {
    EXPECT_EQ(trust_state(), TrustState()) << "without a file";
    const TrustState full{
        .controller = ControllerKeySummary{"a", "k", kKey, std::string(64, '1'), "d", "b", 5, "r"},
        .controller_sealed_blob = {0, 255},
        .enrollment = ControllerEnrollmentSummary{"a", "q", "p", std::nullopt, "PENDING", std::nullopt, "me",
                                                  "c", "e", 7},
        .latch = TrustLatchBundle{"a", 1, 2, 3, 4, 5, 6, 7, 8, "s", ~std::uint64_t{0}},
        .verified_controller_pubkeys = {kKey, kKey}};
    ASSERT_TRUE(change_trust_state([&](TrustState& state) {
        state = full;
        return Outcome<TrustBridgeErrorInfo>();
    }));
    EXPECT_EQ(trust_state(), full);
    EXPECT_EQ(std::filesystem::status(path).permissions(),
              std::filesystem::perms::owner_read | std::filesystem::perms::owner_write);
    EXPECT_TRUE(content().starts_with("version=1\ncontroller.account_id=a\n"));
    EXPECT_TRUE(content().ends_with("\nverified_controller_pubkeys=" + kKey + "," + kKey + "\n"));
}

TEST_F(TrustStateFile, ReplacesLineBreaksInValues) {
    ASSERT_TRUE(change_trust_state([&](TrustState& state) {
        state.enrollment.emplace().device_label = "my\nlaptop=1";
        return Outcome<TrustBridgeErrorInfo>();
    }));
    EXPECT_EQ(trust_state()->enrollment->device_label, "my laptop=1");
}

TEST_F(TrustStateFile, RemovesFieldsOfOlderVersions) {
    write("last_verify.result=PASS\n" + kController);
    EXPECT_TRUE(trust_state()->controller);
    EXPECT_EQ(content().find("last_verify."), std::string::npos);
    EXPECT_TRUE(trust_state()->controller);
}

TEST_F(TrustStateFile, FailedChangeStoresNothing) {
    write(kController);
    const auto changed = change_trust_state([](TrustState& state) -> Outcome<TrustBridgeErrorInfo> {
        state.controller.reset();
        return trust_error("refused", "");
    });
    EXPECT_EQ(changed.error().code, "refused");
    EXPECT_EQ(content(), kController);
}

TEST_F(TrustStateFile, KeepsConcurrentChangesOfTwoProcesses) {
    constexpr std::size_t kChanges = 30;
    const auto add_keys = [] {
        for (std::size_t i = 0; i < kChanges; ++i) {
            const auto added = change_trust_state([](TrustState& state) {
                state.verified_controller_pubkeys.push_back(kKey);
                return Outcome<TrustBridgeErrorInfo>();
            });
            if (!added) return false;
        }
        return true;
    };
    const pid_t other = ::fork();
    if (other == 0) ::_exit(add_keys() ? 0 : 1);
    EXPECT_TRUE(add_keys());
    int status = -1;
    ::waitpid(other, &status, 0);
    EXPECT_EQ(status, 0);
    EXPECT_EQ(trust_state()->verified_controller_pubkeys.size(), 2 * kChanges);
}

TEST_F(TrustStateFile, OversizedStateIsntStored) {
    write(kController);
    const auto changed = change_trust_state([](TrustState& state) {
        state.enrollment.emplace().device_label = std::string(2 << 20, 'a');
        return Outcome<TrustBridgeErrorInfo>();
    });
    EXPECT_EQ(changed.error().code, "persistence_error");
    EXPECT_EQ(content(), kController);
}

TEST_F(TrustStateFile, UnreadableFileIsAnErrorAndIsKept) {
    const auto with = [&](const std::string& from, std::string_view to) {
        std::string content = kController;
        return content.replace(content.find(from), from.size(), to);
    };
    const std::string kNot60 = "expected 60 hex bytes";
    const std::pair<std::string, std::string> cases[] = {
        {"version=1\n", "none"},
        {kController, "none"},
        {with("created_at_ms=5", "created_at_ms=+5"), "none"},
        {with("\n", "\r\n"), "none"},
        {"controller.key_storage_backend=b\n", "none"},
        {"nonsense", "malformed trust state line"},
        {"controller.account_id=a\n", "missing field: controller.canonical_controller_pubkey"},
        {with("controller.controller_key_id=k\n", ""), "missing field: controller.controller_key_id"},
        {with("created_at_ms=5", "created_at_ms= 5"), "invalid integer field: controller.created_at_ms"},
        {with(kKey, kKey.substr(2)), kNot60},
        {with("00ff", "00f"), "hex string must have an even length"},
        {with("00ff", "00xx"), "invalid hex character"},
        {"verified_controller_pubkeys=" + kKey + ",", kNot60},
    };
    for (const auto& [content, message] : cases) EXPECT_EQ(error_of(content), message) << content;

    EXPECT_TRUE(error_of("a=\xff\n").starts_with("failed to read trust state: "));
    EXPECT_FALSE(change_trust_state([](TrustState&) { return Outcome<TrustBridgeErrorInfo>(); }));
    EXPECT_EQ(content(), "a=\xff\n");
}

TEST_F(TrustStateFile, BackupNeverOverwritesAnother) {
    EXPECT_EQ(back_up_trust_state().value(), std::nullopt);
    write(kController);
    const std::string first = back_up_trust_state()->value();
    const std::string second = back_up_trust_state()->value();
    EXPECT_NE(first, second);
    EXPECT_TRUE(
        std::filesystem::path(first).filename().string().starts_with("trust-state-v1.stale-controller-"));
    EXPECT_EQ(std::filesystem::file_size(second), kController.size());
}

}  // namespace
}  // namespace quillomar::client
