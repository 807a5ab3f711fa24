/*
 * Runs short hand-written frames through the splitter, both parsers and the AVCC packer, and
 * compares units as hex text so that a mismatch is readable. The resulting views point into the
 * frame, so tests that read them keep the frame in a named variable.
 */
#include "codec/access_units.h"

#include <gmock/gmock.h>

#include <algorithm>

#include "base/hex.h"

namespace quillomar::codec {
namespace {

using ::testing::ElementsAre;

Bytes hex(const char* text) { return base::from_hex(text).value(); }

std::vector<std::string> hex_of(const std::vector<ByteView>& units) {
    std::vector<std::string> texts;
    std::ranges::transform(units, std::back_inserter(texts),
                           [](ByteView unit) { return base::to_hex(unit); });
    return texts;
}

TEST(AccessUnits, AreSplitAtStartCodesOfBothLengths) {
    // A unit runs up to the next start code, so the last one keeps its trailing 00. Bytes ahead of
    // the first start code are dropped, and a start code with nothing behind it yields no unit.
    const std::pair<const char*, std::vector<std::string>> cases[] = {
        {"00000001 6711 00000001 68 000001 6522 00", {"6711", "68", "652200"}},
        {"ff00 000001 000001 41 00000001", {"41"}},
        {"0000", {}},
        {"", {}},
    };
    for (const auto& [frame, units] : cases) {
        std::string packed = frame;
        std::erase(packed, ' ');
        const Bytes bytes = hex(packed.c_str());
        EXPECT_EQ(hex_of(iter_nal_units(bytes)), units) << frame;
    }
}

TEST(AccessUnits, H264UnitsAreClassifiedByType) {
    // The low five bits of the first byte are the type: 0x67 gives 7 (SPS), 0x68 gives 8 (PPS),
    // 0x65 gives 5 (IDR slice). 0x06 gives 6, which lands in no list.
    const Bytes frame = hex("000000016711000000016822000001060100000165330000014144");
    const auto parsed = H264AccessUnit::parse(frame);
    EXPECT_THAT(hex_of(parsed.sps), ElementsAre("6711"));
    EXPECT_THAT(hex_of(parsed.pps), ElementsAre("6822"));
    EXPECT_THAT(hex_of(parsed.slices), ElementsAre("6533", "4144"));
    EXPECT_TRUE(parsed.idr);
    EXPECT_FALSE(H264AccessUnit::parse(hex("0000014144")).idr);
}

TEST(AccessUnits, H265ParameterSetsAreReturnedOnlyIfComplete) {
    // H.265 has the type one bit higher: 0x42 >> 1 is 33 (SPS), 0x26 >> 1 is 19 (an IRAP slice).
    const Bytes without_vps = hex("000001420100000144010000012601");
    const auto parsed = H265AccessUnit::parse(without_vps);
    EXPECT_TRUE(parsed.irap);
    EXPECT_THAT(hex_of(parsed.slices), ElementsAre("2601"));
    EXPECT_EQ(parsed.parameter_sets(), std::nullopt);

    const Bytes whole = hex("000001400100000142010000014401000001020100000146010000012a01");
    const auto sets = H265AccessUnit::parse(whole).parameter_sets();
    ASSERT_TRUE(sets);
    EXPECT_THAT(hex_of({sets->begin(), sets->end()}), ElementsAre("4001", "4201", "4401"));
}

TEST(AccessUnits, SlicesArePrefixedWithTheirLengths) {
    const Bytes one = {0x65};
    const Bytes many(300, 0x41);
    const std::vector<ByteView> slices = {one, many};
    const Bytes packed = slices_to_avcc(slices);
    // Lengths are four big-endian bytes: 300 is 0x12c, and 4 + 1 + 4 + 300 is 309.
    EXPECT_EQ(base::to_hex(ByteView(packed).first(10)), "00000001650000012c41");
    EXPECT_EQ(packed.size(), 309U);
}

}  // namespace
}  // namespace quillomar::codec
