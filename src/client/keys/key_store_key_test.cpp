/*
 * Checks how a missing, a working and an unavailable key store are reported, and that a content
 * key wrapped for a key store key can be unwrapped with it.
 */
#include "client/keys/key_store_key.h"

#include <gtest/gtest.h>

#include "client/keys/content_key_wrap.h"
#include "client/keys/controller_key.h"
#include "client/testing/key_store.h"

namespace quillomar::client {
namespace {

using Error = transport::ControllerKeyCustodyError;

TEST(KeyStoreKey, IsUnavailableWithoutAKeyStore) {
    GTEST_FLAG_SET(death_test_style, "threadsafe");  // runs in a new process, which has no key store
    // The exit code carries the result, because failed expectations in the child process wouldn't
    // reach this test. It is 0 only if both the status and the error of the key generation are as
    // expected.
    const auto ask = [] {
        const ControllerHardwareStatus none{false, "check_failed", "", "zq_se_available: BackendUnavailable"};
        const bool reported = controller_hardware_availability() == none;
        const bool refused = generate_controller_key("a", "b").error() == Error::BackendUnavailable;
        std::_Exit(reported && refused ? 0 : 1);
    };
    EXPECT_EXIT(ask(), ::testing::ExitedWithCode(0), "");
}

TEST(KeyStoreKey, ReportsTheAvailableBackend) {
    testing::HomeWithKeyStore home;
    EXPECT_EQ(controller_hardware_availability(),
              (ControllerHardwareStatus{true, "available", "macos_secure_enclave_sealed",
                                        "hardware backend macos_secure_enclave_sealed answered"}));
    // The functions of the key store still exist without HOME but report that it is unavailable,
    // hence a reason other than "check_failed".
    home.environment().unset("HOME");
    EXPECT_EQ(controller_hardware_availability().reason, "apple_no_secure_enclave");
}

TEST(KeyStoreKey, UnwrapsAWrappedContentKey) {
    const testing::HomeWithKeyStore home;
    const auto key = KeyStoreKey::create().value();
    const crypto::Secret32 content_key;
    const Bytes wrapped = wrap_content_key(content_key, key.public_key()).value();
    EXPECT_EQ(wrapped.size(), 152u);
    // Wrapping the same content key twice must give different bytes.
    EXPECT_NE(wrapped, wrap_content_key(content_key, key.public_key()).value());
    EXPECT_TRUE(*unwrap_content_key(wrapped, key).value() == content_key);
    // The first 33 bytes of the public key have the wrong length for a peer key.
    EXPECT_EQ(wrap_content_key(content_key, ByteView(key.public_key()).first(33)).error(),
              Error::ProvenanceMismatch);
}

}  // namespace
}  // namespace quillomar::client
