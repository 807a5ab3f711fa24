/*
 * Runs the suite from default_suite() against published test vectors for key derivation, key
 * agreement, signatures and encryption, then checks which error comes back for altered or
 * out-of-range input. Inputs and expected values are mostly hex text: hex() and fixed() turn it
 * into bytes, and results go back through to_hex() for comparison. Errors are compared as the text
 * from base::debug(), which covers the type and its fields at once. The tests share one const
 * suite and don't depend on their order.
 */
#include "crypto/suite.h"

#include <gtest/gtest.h>

#include "base/hex.h"

namespace quillomar::crypto {
namespace {

Bytes hex(std::string_view text) { return base::from_hex(text).value(); }

// Takes the first N bytes that the text encodes. The text must supply at least N, because copy_n()
// doesn't check the length; extra bytes would be dropped silently.
template <std::size_t N>
std::array<std::uint8_t, N> fixed(std::string_view text) {
    std::array<std::uint8_t, N> result{};
    Bytes bytes = hex(text);
    std::copy_n(bytes.begin(), N, result.begin());
    return result;
}

const CryptoSuite& suite = default_suite();

TEST(CryptoSuite, KeyDerivationMatchesRfc5869) {
    Bytes material(22, 0x0b);
    Secret32 key = suite.hkdf_extract(hex("000102030405060708090a0b0c"), material);
    EXPECT_EQ(base::to_hex(key.view()), "077709362c2e32df0ddc3f0dc47bba6390b6c73bb50f9c3122ec844ad7c2b3e5");
    // 42 bytes take two SHA-256 blocks, 32 + 10, so this also covers cutting off the last block.
    EXPECT_EQ(base::to_hex(suite.hkdf_expand(key, hex("f0f1f2f3f4f5f6f7f8f9"), 42).value()),
              "3cb25f25faacd57a90434f64d0362f2a2d2d0a90cf1a5a4c5db02d56ecc4c5bf34007208d5b887185865");

    Secret32 unsalted = suite.hkdf_extract(std::nullopt, material);
    EXPECT_EQ(base::to_hex(unsalted.view()),
              "19ef24a32c717b167f33a91d6f648bdf96596776afdb6377ac434c1c293ccb04");
    // An empty view is a salt that is present but has no bytes, which has to give the same key as
    // std::nullopt.
    EXPECT_TRUE(suite.hkdf_extract(ByteView(), material) == unsalted);

    // The same key and info give the first 32 of the 42 bytes above, because the requested length
    // doesn't influence the HKDF output.
    EXPECT_EQ(base::to_hex(suite.hkdf_expand_key(key, hex("f0f1f2f3f4f5f6f7f8f9")).view()),
              "3cb25f25faacd57a90434f64d0362f2a2d2d0a90cf1a5a4c5db02d56ecc4c5bf");
    EXPECT_EQ(suite.hkdf_expand(key, {}, 0).value().size(), 0u);
    // HKDF numbers its blocks with one byte, so the limit is 255 * 32 = 8160 bytes, and one byte
    // more must fail.
    EXPECT_EQ(suite.hkdf_expand(key, {}, 8160).value().size(), 8160u);
    EXPECT_EQ(base::debug(suite.hkdf_expand(key, {}, 8161).error()),
              "HkdfTooLong { requested: 8161, max: 8160 }");
}

TEST(CryptoSuite, KeyAgreementMatchesRfc7748) {
    Secret32 own(fixed<32>("a54f4c828768a77796d343651b334a1868cc800ff7302462a754596d7106aaec"));
    auto peer = fixed<32>("e6db6867583030db3594c1a424b15f7c726624ec26b3353b10a903a6d0ab1c4c");
    EXPECT_EQ(base::to_hex(suite.x25519_dh(own, peer).value().view()),
              "c3da55379de9c6908e94ea4df28d084f32eccf03491c71f754b4075577a28552");
    EXPECT_EQ(base::debug(suite.x25519_dh(own, X25519PublicKey{}).error()), "KemFailure");

    X25519KeyPair a = suite.x25519_keygen(), b = suite.x25519_keygen();
    EXPECT_TRUE(suite.x25519_dh(a.secret, b.public_key).value() ==
                suite.x25519_dh(b.secret, a.public_key).value());
}

TEST(CryptoSuite, SignaturesMatchRfc8032AndAreVerifiedStrictly) {
    Secret32 seed(fixed<32>("9d68b2611d09c6f951f6cec145ff2f35cd9047342d34e1508eb9f3485dc22c1f"));
    Ed25519PublicKey key = suite.ed25519_public_from_secret(seed);
    EXPECT_EQ(base::to_hex(key), "d75a980182b10ab7d54bfed3c964073a0ee172f3daa62325af021a68f707511a");
    Signature signature = suite.ed25519_sign(seed, {});
    EXPECT_EQ(
        base::to_hex(signature),
        "e5564300c360ac729086e2cc806e828a84877f1eb8e5d974d873e065224901555fb8821590a33bacc61e39701cf9b46b"
        "d25bf5f0595bbe24655141438e7a100b");
    EXPECT_TRUE(suite.ed25519_verify(key, {}, signature));
    EXPECT_EQ(base::debug(suite.ed25519_verify(key, bytes_of("x"), signature).error()), "BadSignature");

    // The scalar plus the order of the group, which a lenient implementation would accept.
    Signature unreduced = signature;
    Bytes order = hex("edd3f55c1a631258d69cf7a2def9de1400000000000000000000000000000010");
    // Little-endian addition on the scalar, which is the second half of the signature. The first
    // step adds 0x5f + 0xed = 0x14c, stores 0x4c and carries 1. The last byte becomes 0x0b + 0x10
    // = 0x1b, so nothing is carried out of the 32 bytes.
    for (int i = 0, carry = 0; i < 32; ++i) {
        carry += unreduced[32 + i] + order[i];
        unreduced[32 + i] = static_cast<std::uint8_t>(carry);
        carry >>= 8;
    }
    EXPECT_FALSE(suite.ed25519_verify(key, {}, unreduced));

    // With the neutral element as the key and as the signature's point, a zero scalar matches every message.
    Ed25519PublicKey neutral{1};
    EXPECT_FALSE(suite.ed25519_verify(neutral, bytes_of("anything"), Signature{1}));
}

TEST(CryptoSuite, EncryptionMatchesRfc8439AndDetectsChanges) {
    Secret32 key(fixed<32>("80843d7cfac1582c4b10a3d91a15ca33626c820eb794b6c91c3c1e49eaad21a3"));
    Nonce nonce = fixed<12>("070000004041424344454647");
    Bytes associated = hex("50515253c0c1c2c3c4c5c6c7");
    ByteView text = bytes_of(
        "Ladies and Gentlemen of the class of '99: If I could offer you only one tip for the future, "
        "sunscreen "
        "would be it.");
    Bytes sealed = suite.aead_seal(key, nonce, associated, text);
    // Stops the test on a wrong size, since the comparisons of the first and last 16 bytes rely on
    // it.
    ASSERT_EQ(sealed.size(), text.size() + kAeadTagLen);
    EXPECT_EQ(base::to_hex(ByteView(sealed).first(16)), "d31a8d34648e60db7b86afbc53ef7ec2");
    EXPECT_EQ(base::to_hex(ByteView(sealed).last(16)), "1ae10b594f09e26a7e902ecbd0600691");
    EXPECT_EQ(text_of(suite.aead_open(key, nonce, associated, sealed).value()), text_of(text));

    associated[3] ^= 1;
    EXPECT_EQ(base::debug(suite.aead_open(key, nonce, associated, sealed).error()), "AeadAuthFailed");
    // 15 bytes can't even hold the tag, so the error names the length instead of a failed
    // authentication.
    EXPECT_EQ(base::debug(suite.aead_open(key, nonce, {}, Bytes(15)).error()),
              "BadLength { expected: 16, actual: 15 }");
    // An empty plaintext seals to the bare tag of 16 bytes, the shortest input that can be opened.
    EXPECT_TRUE(suite.aead_open(key, nonce, {}, suite.aead_seal(key, nonce, {}, {})).value().empty());
}

}  // namespace
}  // namespace quillomar::crypto
