#include "client/trust/account_keys.h"

#include <gtest/gtest.h>

#include <fstream>

#include "base/hex.h"
#include "base/testing/scoped_full_disk.h"
#include "client/account/registration.h"
#include "client/keys/account_key_files.h"
#include "client/testing/key_store.h"
#include "client/trust/controller_custody.h"
#include "client/trust/controller_keys.h"
#include "client/trust/trust_state.h"

namespace quillomar::client {
namespace {

class AccountKeysTest : public ::testing::Test {
 protected:
    AccountKeysTest() { home.environment().unset("QUILLOMAR_TRUST_STATE_DIR"); }
    ~AccountKeysTest() override { AccountKeyFiles::choose({}); }

    static std::string create_key(const std::string& account) {
        const auto key = trust_generate_controller_key(account, "laptop");
        return key ? key->controller_raw_pubkey_hex : key.error().code;
    }
    /// Returns the key with which this process would connect to a host.
    static std::string controller_key() {
        const auto key = load_connection_controller_custody(AccountKeyFiles::current().account_id,
                                                            SigningSessions::instance().ticket());
        if (!key) return key.error().code;
        return *key ? base::to_hex((*key)->public_key()) : "none";
    }
    static std::string device_id() { return load_device_registration_identity().value().device_id; }
    static std::filesystem::path device_key(const std::string& account) {
        return use_account_keys(account).value();
    }

    testing::HomeWithKeyStore home;
};

TEST_F(AccountKeysTest, EachAccountHasSeparateKeys) {
    const auto first_file = device_key("ada");
    EXPECT_EQ(first_file, home.folder() / ".quillomar/device.key");
    const std::string device_of_ada = device_id(), key_of_ada = create_key("ada");

    const auto second_file = device_key("bob");
    EXPECT_NE(second_file, first_file);
    EXPECT_EQ(controller_key(), "none");
    const std::string device_of_bob = device_id(), key_of_bob = create_key("bob");
    EXPECT_NE(device_of_bob, device_of_ada);

    EXPECT_EQ(device_key("ada"), first_file);
    EXPECT_EQ(device_id(), device_of_ada);
    EXPECT_EQ(controller_key(), key_of_ada);
    EXPECT_EQ(device_key("bob"), second_file);
    EXPECT_EQ(device_id(), device_of_bob);
    EXPECT_EQ(controller_key(), key_of_bob);

    EXPECT_NE(device_key(""), first_file) << "no user is signed in";
    EXPECT_EQ(controller_key(), "none");
}

TEST_F(AccountKeysTest, ExistingDeviceKeyBelongsToTheFirstAccount) {
    const std::string legacy = device_id();
    device_key("ada");
    EXPECT_EQ(device_id(), legacy);
    device_key("bob");
    EXPECT_NE(device_id(), legacy);
    device_key("ada");
    EXPECT_EQ(device_id(), legacy);
}

TEST_F(AccountKeysTest, DeviceKeyOfAnotherAccountCanBeLeftToIt) {
    const std::string key_of_bob = device_id();  // created by a version with one key for all accounts
    const auto shared_file = device_key("ada");
    const std::string controller_of_ada = create_key("ada");
    {
        const testing::ScopedFullDisk full;
        EXPECT_FALSE(leave_shared_device_key());
        EXPECT_EQ(controller_key(), controller_of_ada);
    }
    ASSERT_TRUE(leave_shared_device_key());
    const auto file_of_ada = device_key("ada");
    EXPECT_NE(file_of_ada, shared_file);
    const std::string key_of_ada = device_id();
    EXPECT_NE(key_of_ada, key_of_bob);
    EXPECT_EQ(controller_key(), controller_of_ada);
    EXPECT_FALSE(leave_shared_device_key()) << "the new key belongs to Ada";

    EXPECT_EQ(device_key("bob"), shared_file);
    EXPECT_EQ(device_id(), key_of_bob);
    EXPECT_EQ(controller_key(), "none");
    EXPECT_EQ(device_key("ada"), file_of_ada);
    EXPECT_EQ(device_id(), key_of_ada);
    EXPECT_EQ(controller_key(), controller_of_ada);
}

TEST_F(AccountKeysTest, RestoresAKeyThatOlderVersionsReplaced) {
    create_key("ada");
    ASSERT_TRUE(replace_unusable_controller_key("ada", "laptop"));
    const std::string latest_of_ada = controller_key();
    ASSERT_TRUE(replace_unusable_controller_key("bob", "laptop"));
    const std::string key_of_bob = controller_key();

    device_key("ada");
    EXPECT_EQ(controller_key(), latest_of_ada);
    device_key("bob");
    EXPECT_EQ(controller_key(), key_of_bob);
}

TEST_F(AccountKeysTest, ReplacementOfADamagedStateBelongsToTheAccount) {
    device_key("ada");
    create_key("ada");
    std::filesystem::resize_file(trust_state_path(""), 100);
    device_key("ada");
    EXPECT_EQ(controller_key(), "trust_state_unreadable");
    ASSERT_TRUE(replace_unusable_controller_key("ada", "laptop"));
    const std::string key = controller_key();
    device_key("bob");
    EXPECT_EQ(controller_key(), "none");
    device_key("ada");
    EXPECT_EQ(controller_key(), key);
}

TEST_F(AccountKeysTest, DamagedStateDoesntExposeTheDeviceKeyToOthers) {
    const auto file_of_ada = device_key("ada");
    create_key("ada");
    std::filesystem::resize_file(trust_state_path(""), 100);
    EXPECT_NE(device_key("bob"), file_of_ada);
    EXPECT_EQ(controller_key(), "none");

    EXPECT_EQ(device_key("ada"), file_of_ada);
    ASSERT_TRUE(back_up_damaged_trust_state()) << "the app ends before there is a new key";
    EXPECT_NE(device_key("eve"), file_of_ada);
    EXPECT_EQ(device_key("ada"), file_of_ada);
}

TEST_F(AccountKeysTest, ReadErrorAtSignInDoesntExposeTheDeviceKeyToOthers) {
    const auto file_of_ada = device_key("ada");
    const std::filesystem::path state = trust_state_path(""), hidden = home.folder() / "hidden";
    std::filesystem::rename(state, hidden);
    std::filesystem::create_directory(state);
    device_key("bob");
    std::filesystem::remove(state);
    std::filesystem::rename(hidden, state);
    EXPECT_EQ(controller_key(), "persistence_error");
    ASSERT_TRUE(leave_shared_device_key()) << "the account service has refused to register it";
    EXPECT_EQ(controller_key(), "none");

    EXPECT_EQ(device_key("ada"), file_of_ada);
    EXPECT_EQ(controller_key(), "none");
}

TEST_F(AccountKeysTest, ReplacingAnUnreadableStateDoesntExposeTheDeviceKeyToOthers) {
    const std::filesystem::path state = trust_state_path("");
    for (const bool is_readable : {true, false}) {
        std::filesystem::remove_all(state);
        device_key("ada");
        const std::string device_of_ada = device_id();
        std::filesystem::remove(state);
        // Root, who may run this test, can read any file, but not a folder.
        if (is_readable)
            std::ofstream(state) << "damaged";
        else
            std::filesystem::create_directory(state);
        device_key("bob");
        ASSERT_TRUE(replace_unusable_controller_key("bob", "laptop"));
        EXPECT_NE(device_id(), device_of_ada);
    }
}

TEST_F(AccountKeysTest, KeyFinishedAfterTheNextSignInIsDiscarded) {
    device_key("bob");
    EXPECT_EQ(create_key("ada"), "account_mismatch");
    EXPECT_EQ(controller_key(), "none");
    const std::string key_of_bob = create_key("bob");
    const auto replaced = replace_unusable_controller_key("ada", "laptop");
    ASSERT_FALSE(replaced);
    EXPECT_EQ(replaced.error().code, "account_mismatch");
    EXPECT_EQ(controller_key(), key_of_bob);
}

TEST_F(AccountKeysTest, NeverUsesAnotherAccountsKey) {
    device_key("ada");
    create_key("ada");
    device_key("bob");
    std::filesystem::copy_file(trust_state_path(""), trust_state_path(AccountKeyFiles::current().suffix),
                               std::filesystem::copy_options::overwrite_existing);
    EXPECT_EQ(controller_key(), "account_mismatch");
}

}  // namespace
}  // namespace quillomar::client
