#include "client/trust/controller_keys.h"

#include <gtest/gtest.h>

#include "client/testing/key_store.h"
#include "client/trust/controller_custody.h"
#include "client/trust/trust_state.h"

namespace quillomar::client {
namespace {

struct ControllerKeys : ::testing::Test {
    ControllerKeys() { home.environment().unset("QUILLOMAR_TRUST_STATE_DIR"); }

    static void change(const std::function<void(TrustState&)>& how) {
        ASSERT_TRUE(change_trust_state([&](TrustState& state) {
            how(state);
            return Outcome<TrustBridgeErrorInfo>();
        }));
    }
    static std::string custody(const std::optional<std::string>& account = {}) {
        const auto key = load_connection_controller_custody(account, SigningSessions::instance().ticket());
        return key ? (*key ? "usable" : "none") : key.error().code;
    }

    testing::HomeWithKeyStore home;
};

TEST_F(ControllerKeys, CreateReplaceAndMigrateAKey) {
    EXPECT_EQ(trust_migrate_controller_key_to_session_custody().error().code, "no_controller_key");
    EXPECT_EQ(custody(), "none");

    const auto before = static_cast<std::int64_t>(SigningSessions::instance().ticket());
    const auto first = trust_generate_controller_key("account-1", "laptop");
    ASSERT_TRUE(first);
    EXPECT_EQ(current_key_session(before).error().code, "auth_canceled");
    EXPECT_EQ(custody("account-1"), "usable");
    EXPECT_EQ(custody("account-2"), "account_mismatch");

    change([](TrustState& state) { state.enrollment.emplace().request_id = "request"; });
    const auto migrated = trust_migrate_controller_key_to_session_custody();
    ASSERT_TRUE(migrated);
    EXPECT_EQ(migrated->canonical_controller_pubkey, first->canonical_controller_pubkey);
    EXPECT_NE(migrated->non_exportable_private_key_ref, first->non_exportable_private_key_ref);
    EXPECT_TRUE(trust_state()->enrollment) << "the enrolment is kept";
    EXPECT_EQ(custody(), "usable");

    EXPECT_EQ(trust_generate_controller_key("account-2", "laptop").error().code, "account_mismatch");
    EXPECT_EQ(trust_state()->controller, *migrated);
    ASSERT_TRUE(trust_generate_controller_key("account-1", "laptop"));
    EXPECT_FALSE(trust_state()->enrollment);
}

TEST_F(ControllerKeys, UnusableKeyIsReplacedAndBackedUp) {
    ASSERT_TRUE(trust_generate_controller_key("account-1", "laptop"));
    change([](TrustState& state) { state.controller->created_at_ms += 1; });
    EXPECT_EQ(custody(), "controller_key_unusable");

    const auto recovery = replace_unusable_controller_key("account-2", "laptop");
    ASSERT_TRUE(recovery);
    EXPECT_TRUE(std::filesystem::exists(recovery->stale_backup_path.value()));
    EXPECT_EQ(custody("account-2"), "usable");

    change([](TrustState& state) { state.latch.emplace().account_id = "account-3"; });
    EXPECT_EQ(replace_unusable_controller_key("account-2", "laptop").error().code, "account_mismatch");

    change([](TrustState& state) { state.controller_sealed_blob.clear(); });
    EXPECT_EQ(custody(), "controller_key_blob_missing");
}

TEST_F(ControllerKeys, UnreadableStateIsntTreatedAsAMissingKey) {
    ASSERT_TRUE(trust_generate_controller_key("account-1", "laptop"));
    std::filesystem::resize_file(home.folder() / "Library/Application Support/Quillomar/trust-state-v1.txt",
                                 100);
    EXPECT_EQ(custody(), "trust_state_unreadable");
    EXPECT_FALSE(trust_generate_controller_key("account-1", "laptop"));

    const auto recovery = replace_unusable_controller_key("account-1", "laptop");
    ASSERT_TRUE(recovery);
    EXPECT_EQ(std::filesystem::file_size(recovery->stale_backup_path.value()), 100u);
    EXPECT_EQ(custody("account-1"), "usable");
}

TEST_F(ControllerKeys, AStateThatBelongsToRootCanBeReplaced) {
    const auto file = trust_state_path("");
    // These are folders, because root, who may run this test, can open any file.
    std::filesystem::create_directories(file);
    std::filesystem::create_directory(file.string() + ".lock");
    EXPECT_EQ(custody(), "trust_state_unreadable");
    const auto recovery = replace_unusable_controller_key("account-1", "laptop");
    ASSERT_TRUE(recovery) << recovery.error().message;
    EXPECT_TRUE(std::filesystem::is_directory(recovery->stale_backup_path.value()));
    EXPECT_EQ(custody("account-1"), "usable");
}

TEST_F(ControllerKeys, AreUnavailableWithoutAKeyStore) {
    home.environment().unset("HOME");
    const auto refused = trust_generate_controller_key("account-1", "laptop");
    EXPECT_EQ(refused.error().code, "controller_hardware_unavailable");
    EXPECT_EQ(refused.error().field, "apple_no_secure_enclave");
}

}  // namespace
}  // namespace quillomar::client
