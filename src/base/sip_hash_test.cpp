#include "base/sip_hash.h"

#include <gtest/gtest.h>

#include <numeric>

namespace quillomar::base {
namespace {

// Calculated with another implementation, for the bytes 0, 1, 2 and so on.
TEST(SipHash, MatchesReferenceValues) {
    Bytes bytes(64);
    std::iota(bytes.begin(), bytes.end(), std::uint8_t{0});
    const ByteView all = bytes;
    EXPECT_EQ(sip_hash_13(all.first(1)), 0x68a914128e01e473);
    EXPECT_EQ(sip_hash_13(all.first(7)), 0x2f098ab0c751325a);
    EXPECT_EQ(sip_hash_13(all.first(8)), 0xead411e67ebe2eea);
    EXPECT_EQ(sip_hash_13(all.first(15)), 0xf30eb725bb91c9ea);
    EXPECT_EQ(sip_hash_13(all), 0x75e05fd5bbc870c6);
}

}  // namespace
}  // namespace quillomar::base
