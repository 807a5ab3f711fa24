#include "crypto/aes_gcm.h"

#include <gtest/gtest.h>

#include "base/hex.h"

namespace quillomar::crypto {
namespace {

Bytes hex(std::string_view text) { return base::from_hex(text).value(); }

Secret32 secret(std::string_view text) { return Secret32(std::span<const std::uint8_t, 32>(hex(text))); }

TEST(AesGcm, MatchesThePublishedTestVector) {
    const Secret32 key = secret("feffe9928665731c6d6a8f9467308308feffe9928665731c6d6a8f9467308308");
    const Nonce nonce{0xca, 0xfe, 0xba, 0xbe, 0xfa, 0xce, 0xdb, 0xad, 0xde, 0xca, 0xf8, 0x88};
    const Bytes associated = hex("feedfacedeadbeeffeedfacedeadbeefabaddad2");
    const Bytes plain =
        hex("d9313225f88406e5a55909c5aff5269a86a7a9531534f7da2e4c303d8a318a721c3c0c95956809532fcf0e2449a6b525"
            "b16aedf5"
            "aa0de657ba637b39");
    Bytes sealed = aes_gcm_seal(key, nonce, associated, plain);
    EXPECT_EQ(
        base::to_hex(sealed),
        "522dc1f099567d07f47f37a32a84427d643a8cdcbfe5c0c97598a2bd2555d1aa8cb08e48590dbb3da7b08b1056828838c5f6"
        "1e6393ba7a0abcc9f66276fc6ece0f4e1768cddf8853bb2d551b");
    EXPECT_TRUE(std::ranges::equal(aes_gcm_open(key, nonce, associated, sealed).value(), plain));
    EXPECT_FALSE(aes_gcm_open(key, nonce, {}, sealed));
    EXPECT_FALSE(aes_gcm_open(key, nonce, associated, ByteView(sealed).first(15)));
    sealed.back() ^= 1;
    EXPECT_FALSE(aes_gcm_open(key, nonce, associated, sealed));
    EXPECT_TRUE(aes_gcm_open(key, nonce, associated, aes_gcm_seal(key, nonce, associated, {}))->empty());
}

}  // namespace
}  // namespace quillomar::crypto
