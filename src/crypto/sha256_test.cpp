/*
 * Checks that Sha256, fed in pieces, agrees with the digest that the suite computes in one call.
 */
#include "crypto/sha256.h"

#include <gtest/gtest.h>

namespace quillomar::crypto {
namespace {

TEST(Sha256Digest, DoesntDependOnChunkSizes) {
    const Bytes data(100'000, 42);
    Sha256 digest;
    // Pieces of 1, 2, 3 and more bytes end at varying offsets within the 64-byte blocks of
    // SHA-256. The last one is cut to fit.
    for (std::size_t at = 0, length = 1; at < data.size(); at += length++) {
        digest.update(ByteView(data).subspan(at, std::min(length, data.size() - at)));
    }
    EXPECT_EQ(digest.finish(), default_suite().transcript_hash(data));
}

}  // namespace
}  // namespace quillomar::crypto
