#include "app/core/account/key_storage_texts.h"

#include <gtest/gtest.h>

namespace quillomar::app {
namespace {

using shell::KeyGuard;

TEST(KeyStorageTextsTest, MentionHardwareOnlyIfItProtectsTheKeys) {
    set_language(Language::English);
    const auto reason = [](KeyGuard guard) {
        return controller_hardware_reason_text("apple_no_secure_enclave", guard).to_string();
    };
    EXPECT_EQ(LocalizedText(key_storage_texts(KeyGuard::Hardware).badge).to_string(), "Hardware-sealed");
    EXPECT_TRUE(reason(KeyGuard::Hardware).contains("no usable Secure Enclave"));
    EXPECT_EQ(LocalizedText(key_storage_texts(KeyGuard::SecretFile).badge).to_string(), "Sealed in software");
    EXPECT_FALSE(reason(KeyGuard::SecretFile).contains("Secure Enclave")) << "this key store never uses one";
}

}  // namespace
}  // namespace quillomar::app
