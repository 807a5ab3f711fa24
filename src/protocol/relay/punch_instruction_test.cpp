#include "protocol/relay/punch_instruction.h"

#include "protocol/testing/relay_vectors.h"

namespace quillomar::protocol {
namespace {

TEST(PunchInstruction, IncompleteInstructionsAreRejected) {
    std::string text = encode_punch_instruction({0xAB, {}, "SG", 1, 2, {}});
    ASSERT_TRUE(parse_punch_instruction(bytes_of(text)));
    auto with = [&](std::string_view from, std::string_view to) {
        std::string changed = text;
        changed.replace(changed.find(from), from.size(), to);
        return parse_punch_instruction(bytes_of(changed));
    };
    EXPECT_EQ(with("cid=0x00000000000000ab", "cid=+AB").value().connection_id, 0xABu);
    EXPECT_FALSE(with("cid=0x00000000000000ab", "cid=-ab"));
    EXPECT_FALSE(with("region=SG", "region="));
    EXPECT_FALSE(with("sig=0", "sig="));
    EXPECT_FALSE(with("nonce=1 ", ""));
}

}  // namespace
}  // namespace quillomar::protocol
