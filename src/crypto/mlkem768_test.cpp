/*
 * Checks ML-KEM-768 against stored vectors and at the border between valid and invalid public
 * keys. The vector test calls the mlkem768 functions directly, because they take their random
 * numbers as arguments and so give repeatable results. The other test goes through the suite.
 */
#include "crypto/mlkem768.h"

#include "base/testing/vectors.h"

namespace quillomar::crypto {
namespace {

using testing::vector_bytes;

template <std::size_t N>
std::array<std::uint8_t, N> fixed_bytes(const testing::Json& hex) {
    // EXPECT_EQ() doesn't stop the test, so a vector of the wrong length still gets here. The copy
    // is therefore limited to the shorter length, and the rest stays zero.
    Bytes bytes = vector_bytes(hex);
    EXPECT_EQ(bytes.size(), N);
    std::array<std::uint8_t, N> fixed{};
    std::copy_n(bytes.begin(), std::min(N, bytes.size()), fixed.begin());
    return fixed;
}

std::string digest(ByteView bytes) { return base::to_hex(default_suite().transcript_hash(bytes)); }

TEST(MlKem768, MatchesTheTestVectors) {
    for (const auto& vector : testing::load_vectors("mlkem768.json")) {
        MlKemKeyPair pair =
            mlkem768::keygen(fixed_bytes<32>(vector.at("d")), fixed_bytes<32>(vector.at("z")));
        EXPECT_EQ(digest(pair.public_key), vector.at("ek_sha256").get<std::string>());
        EXPECT_EQ(digest(pair.secret.view()), vector.at("dk_sha256").get<std::string>());

        auto sent = mlkem768::encapsulate(pair.public_key, fixed_bytes<32>(vector.at("m"))).value();
        EXPECT_EQ(digest(sent.ciphertext), vector.at("ct_sha256").get<std::string>());
        Secret32 expected(fixed_bytes<32>(vector.at("shared_secret")));
        EXPECT_TRUE(sent.shared_secret == expected);
        EXPECT_TRUE(mlkem768::decapsulate(pair.secret, sent.ciphertext) == expected);

        // Decapsulation reports no error for a changed ciphertext. It returns a secret hashed from
        // z and that ciphertext, which is repeatable and can therefore be stored in the vectors.
        sent.ciphertext.at(vector.at("flipped_byte")) ^= vector.at("flipped_mask").get<std::uint8_t>();
        Secret32 rejected(fixed_bytes<32>(vector.at("rejected_secret")));
        EXPECT_TRUE(mlkem768::decapsulate(pair.secret, sent.ciphertext) == rejected);
    }
}

TEST(MlKem768, RejectsAnUnreducedKey) {
    MlKemPublicKey key = default_suite().mlkem_keygen().public_key;
    // Sets the first coefficient to 3329, the smallest invalid value.
    key[0] = 0x01;
    // Coefficients take 12 bits, low byte first: 0xd01 is 3329. The upper four bits belong to the
    // second coefficient and must stay.
    key[1] = static_cast<std::uint8_t>((key[1] & 0xf0) | 0x0d);
    EXPECT_EQ(base::debug(default_suite().mlkem_encap(key).error()), "KemFailure");
    // Now the coefficient is 0xd00 = 3328, the largest valid value.
    key[0] = 0x00;
    EXPECT_TRUE(default_suite().mlkem_encap(key));
}

}  // namespace
}  // namespace quillomar::crypto
