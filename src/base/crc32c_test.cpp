#include "base/crc32c.h"

#include <gtest/gtest.h>

namespace quillomar::base {
namespace {

TEST(Crc32c, HardwareAndSoftwareResultsAreEqual) {
    EXPECT_EQ(crc32c(bytes_of("123456789")), 0xE3069283);
    EXPECT_EQ(crc32c({}), 0u);
    Bytes bytes;
    for (std::size_t length = 0; length < 40; ++length) {
        EXPECT_EQ(crc32c(bytes), crc32c_by_table(bytes)) << length;
        EXPECT_EQ(crc32c(bytes),
                  crc32c(ByteView(bytes).subspan(length / 3), crc32c(ByteView(bytes).first(length / 3))));
        bytes.push_back(static_cast<std::uint8_t>(37 * length));
    }
}

}  // namespace
}  // namespace quillomar::base
