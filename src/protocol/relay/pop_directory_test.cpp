#include "protocol/relay/pop_directory.h"

#include <gtest/gtest.h>

namespace quillomar::protocol {
namespace {

TEST(PopDirectory, FindsTheFirstRelayOfExactlyThisRegion) {
    PopDirectoryPayload directory;
    directory.entries.resize(2);
    directory.entries[0].region = directory.entries[1].region = "SG";
    EXPECT_EQ(directory.find_region("SG"), &directory.entries[0]);
    EXPECT_EQ(directory.find_region("sg"), nullptr);
}

TEST(PopDirectory, KeysAre64LowerCaseHexDigits) {
    PopEndpoint relay;
    EXPECT_EQ(relay.ed25519_pubkey_bytes(), std::nullopt);
    relay.ed25519_pubkey = "ab" + std::string(62, '0');
    EXPECT_EQ(relay.ed25519_pubkey_bytes(), crypto::Ed25519PublicKey{0xAB});
    for (const std::string& bad : {"AB" + std::string(62, '0'), std::string(63, '0'), std::string(65, '0'),
                                   std::string(66, '0'), std::string(64, 'g')}) {
        relay.ed25519_pubkey = bad;
        EXPECT_EQ(relay.ed25519_pubkey_bytes(), std::nullopt) << bad;
    }
}

}  // namespace
}  // namespace quillomar::protocol
