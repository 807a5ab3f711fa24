/*
 * Checks P-256 key agreement against published values, in both directions, and checks that
 * malformed peer keys and out-of-range secrets are refused.
 */
#include "crypto/p256.h"

#include <gtest/gtest.h>

#include "base/hex.h"

namespace quillomar::crypto {
namespace {

// The text must have exactly 64 hex digits, because the conversion to a span of fixed size doesn't
// check the length.
Secret32 secret(std::string_view text) {
    return Secret32(std::span<const std::uint8_t, 32>(base::from_hex(text).value()));
}

TEST(P256, KeyAgreementMatchesRfc5903) {
    const Secret32 i = secret("c88100a913200d70c22314f7cd8cd52bc93b90ab80a2e1a8fc0b0e7635bb5c4d");
    const Secret32 r = secret("c6e830525914564ae1cff4c27a673c0ee50be5e9d306377f0ef29dfead2469cc");
    const std::string shared = "d6840f6b42f6edafd13116e0e12565202fef8e9ece7dce03812464d04b9442de";
    EXPECT_EQ(base::to_hex(*p256_public_from_secret(i)),
              "04dad0b65394221cf9b051e1feca5787d098dfe637fc90b9ef945d0c3772581180"
              "5271a0461cdb8252d61f1c456fa3e59ab1f45b33accf5f58389e0577b8990bb3");
    EXPECT_EQ(base::to_hex(p256_dh(i, *p256_public_from_secret(r))->view()), shared);
    EXPECT_EQ(base::to_hex(p256_dh(r, *p256_public_from_secret(i))->view()), shared);
}

TEST(P256, RejectsInvalidKeys) {
    const P256KeyPair own = p256_keygen();
    P256PublicKey off_the_curve = own.public_key;
    // Byte 40 lies in Y, which starts at byte 33. For one X, only Y and p - Y are on the curve.
    // They differ by an odd number, whereas this change is a power of two, so the result can't be
    // the other point.
    off_the_curve[40] ^= 1;
    Bytes compressed(own.public_key.begin(), own.public_key.begin() + 33);
    // Builds a correct compressed key, whose prefix is 2 for an even Y and 3 for an odd one. It is
    // refused only because of its format.
    compressed[0] = 2 + own.public_key.back() % 2;
    for (const Bytes& peer :
         {Bytes(off_the_curve.begin(), off_the_curve.end()), compressed, Bytes{0}, Bytes{}}) {
        EXPECT_FALSE(p256_dh(own.secret, peer)) << base::to_hex(peer);
    }
    EXPECT_FALSE(p256_public_from_secret(Secret32()));
    // This is the order of the group, the smallest number that is too large.
    EXPECT_FALSE(
        p256_public_from_secret(secret("fff946e849d7b07fff0d1b54ae134330890625699d7d7f707184a1fde79dedb5")));
}

}  // namespace
}  // namespace quillomar::crypto
