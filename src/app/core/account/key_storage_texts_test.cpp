#include "app/core/account/key_storage_texts.h"

#include <gtest/gtest.h>

namespace quillomar::app {
namespace {

using shell::KeyGuard;

TEST(KeyStorageTextsTest, MentionHardwareOnlyIfItProtectsTheKeys) {
    set_language(Language::English);
    const auto reason = [](KeyGuard guard) {
        return controller_hardware_reason_text("apple_no_secure_enclave", guard).now();
    };
    EXPECT_EQ(Words(key_storage_texts(KeyGuard::Hardware).seal).now(), "Hardware-sealed");
    EXPECT_TRUE(reason(KeyGuard::Hardware).contains("no usable Secure Enclave"));
    EXPECT_EQ(Words(key_storage_texts(KeyGuard::SecretFile).seal).now(), "Sealed in software");
    EXPECT_FALSE(reason(KeyGuard::SecretFile).contains("Secure Enclave")) << "this key store never uses one";
}

}  // namespace
}  // namespace quillomar::app
