/*
 * Checks which signing method accepts which opening text, by trying each text of a table with each
 * of the three methods that take plain bytes, and then checks the signing of documents.
 */
#include "client/keys/controller_key_custody.h"

#include <gtest/gtest.h>

#include "canonical/signed_message.h"
#include "client/testing/in_memory_controller_key.h"

namespace quillomar::client {
namespace {

using transport::ControllerKeyCustodyError;

TEST(ControllerKeyCustody, EachMethodSignsOnlyItsOwnMessageType) {
    const testing::InMemoryControllerKey key{crypto::Secret32()};
    using Sign = ControllerKeyCustody::Result (ControllerKeyCustody::*)(ByteView) const;
    // The methods in signed_by must sign the text and the others must refuse it. Without its
    // newline, "ZQ-controller-pop-v1" is no proof, yet sign() refuses it for its "ZQ-controller-"
    // prefix, so its list is empty.
    const struct {
        std::string text;
        std::vector<Sign> signed_by;
    } cases[] = {
        {"quillomar-handshake-v1", {&ControllerKeyCustody::sign}},
        {"ZQ-controller-pop-v1\nx", {&ControllerKeyCustody::sign_r1_pop}},
        {"ZQ-controller-pop-v1", {}},
        {"ZQ-controller-change-auth-v1", {}},
        {"ZQ-device-pop-v1\nx", {&ControllerKeyCustody::sign_device_pop}},
        {"ZQ-device-pop-v1", {&ControllerKeyCustody::sign}},
    };
    for (const auto& [text, signed_by] : cases) {
        for (const Sign sign : {&ControllerKeyCustody::sign, &ControllerKeyCustody::sign_r1_pop,
                                &ControllerKeyCustody::sign_device_pop}) {
            const auto signature = (key.*sign)(bytes_of(text));
            const bool expected = std::ranges::find(signed_by, sign) != signed_by.end();
            ASSERT_EQ(signature.has_value(), expected) << text;
            if (signature) {
                EXPECT_TRUE(
                    crypto::default_suite().ed25519_verify(key.public_key(), bytes_of(text), *signature));
            } else {
                EXPECT_EQ(signature.error(), ControllerKeyCustodyError::SigningDomainRejected);
            }
        }
    }
    // Tested apart from the table because its two parameters don't fit the type Sign. The check
    // takes domain and body separately, as a receiver would.
    const auto signature = key.sign_document("domain", bytes_of("body"));
    EXPECT_TRUE(canonical::is_signed_by(key.public_key(), "domain", bytes_of("body"), *signature));
}

}  // namespace
}  // namespace quillomar::client
