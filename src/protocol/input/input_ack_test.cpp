#include "protocol/input/input_ack.h"

#include <gtest/gtest.h>

namespace quillomar::protocol {
namespace {

TEST(InputAck, RejectsFieldsOutOfRange) {
    auto changed = [](std::size_t at, std::uint8_t value) {
        Bytes encoded = InputAck{}.encode().value();
        encoded[at] = value;
        return base::debug(InputAck::decode(encoded).error());
    };
    EXPECT_EQ(changed(0, 2), "InvalidSchemaVersion(2)");
    EXPECT_EQ(changed(1, 0), "UnknownAckStatus(0)");
    EXPECT_EQ(changed(1, 7), "UnknownAckStatus(7)");
    EXPECT_EQ(changed(24, 1), "ReservedByteNonZero(1)");
}

}  // namespace
}  // namespace quillomar::protocol
