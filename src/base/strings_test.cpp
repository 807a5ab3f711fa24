#include "base/strings.h"

#include <gmock/gmock.h>

#include "base/utf8.h"

namespace quillomar::base {
namespace {

TEST(Utf8, RejectsInvalidSequences) {
    for (std::string_view good :
         {"", "plain", "\xC3\xA9", "\xE2\x82\xAC", "\xF0\x9F\x98\x80", "\xF4\x8F\xBF\xBF"}) {
        EXPECT_TRUE(is_utf8(good)) << good;
    }
    // A lone continuation byte, an overlong slash, a surrogate, a value above the maximum, and a truncated
    // character.
    for (std::string_view bad : {"\x80", "\xC0\xAF", "\xED\xA0\x80", "\xF4\x90\x80\x80", "a\xE2\x82"}) {
        EXPECT_FALSE(is_utf8(bad));
    }
}

TEST(Strings, SplitsAndTrimsAtUnicodeWhitespace) {
    EXPECT_THAT(split_whitespace("\t one  two\xC2\xA0three\xE3\x80\x80\n"),
                ::testing::ElementsAre("one", "two", "three"));
    EXPECT_THAT(split_whitespace(" \n"), ::testing::IsEmpty());
    EXPECT_EQ(trim("\xE2\x80\x83 a b \n"), "a b");
    EXPECT_EQ(trim(" "), "");
}

TEST(Strings, SplitsLists) {
    EXPECT_THAT(split_list(" a b,,C ,"), ::testing::ElementsAre("a b", "", "C", ""));
    EXPECT_THAT(split_list(""), ::testing::ElementsAre(""));
}

TEST(Strings, CompareIgnoringCase) {
    EXPECT_TRUE(equals_any_ignoring_case("Yes", {"on", "yes"}));
    EXPECT_TRUE(equals_any_ignoring_case("content-type", {"Content-Type"}));
    EXPECT_FALSE(equals_any_ignoring_case("ye", {"on", "yes"}));
    EXPECT_FALSE(equals_any_ignoring_case("", {"on", "yes"}));
    EXPECT_EQ(lower_case("Content-Type Ä"), "content-type Ä");
}

TEST(Strings, ParsesOnlyWholeStringsAsNumbers) {
    EXPECT_EQ(parse_u64("18446744073709551615"), UINT64_MAX);
    EXPECT_EQ(parse_u64("+7"), 7u);
    EXPECT_EQ(parse_u64("fF", 16), 255u);
    for (std::string_view bad : {"", "+", "++1", "-1", " 1", "1 ", "0x1", "18446744073709551616"}) {
        EXPECT_EQ(parse_u64(bad), std::nullopt) << bad;
    }
}

}  // namespace
}  // namespace quillomar::base
