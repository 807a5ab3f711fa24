#include "crypto/identifiers.h"

#include <gtest/gtest.h>

namespace quillomar::crypto {
namespace {

TEST(Identifiers, DeviceIdIsDerivedFromTheKey) {
    // The beginning of the SHA-256 digest of 32 zero bytes.
    EXPECT_EQ(derive_device_id_hex(Ed25519PublicKey{}), "66687aadf862bd776c8fc18b8e9f8e20");
}

TEST(Identifiers, ConnectionIdIsTheFirstSixteenDigits) {
    EXPECT_EQ(derive_connection_id("0123456789abcdef0011223344556677"), 0x0123456789abcdefU);
    EXPECT_EQ(derive_connection_id("0123456789ABCDEFxyz"), 0x0123456789abcdefU);
    EXPECT_EQ(derive_connection_id("0123456789abcde"), std::nullopt);
    EXPECT_EQ(derive_connection_id("0123456789abcdeg"), std::nullopt);
}

TEST(Identifiers, HostIdHasOnlyOneValidSpelling) {
    HostIdDigest digest = decode_host_id_digest16("000102030405060708090a0b0c0d0eff").value();
    EXPECT_EQ(digest[10], 10);
    EXPECT_EQ(digest[15], 0xff);
    EXPECT_EQ(decode_host_id_digest16("000102030405060708090a0b0c0d0ef").error(),
              "host_id must be 32 hex chars");
    for (const char* id : {"000102030405060708090A0b0c0d0eff", "000102030405060708090g0b0c0d0eff"}) {
        EXPECT_EQ(decode_host_id_digest16(id).error(), "host_id must be lowercase hex");
    }
}

}  // namespace
}  // namespace quillomar::crypto
