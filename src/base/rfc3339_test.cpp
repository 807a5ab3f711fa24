#include "base/rfc3339.h"

#include <gtest/gtest.h>

namespace quillomar::base {
namespace {

using namespace std::chrono_literals;

TEST(Rfc3339, ParsesAnyOffsetAndWritesUtc) {
    struct Case {
        std::string_view text;
        std::string_view in_utc;
    };
    const Case cases[] = {
        {"1970-01-01T00:00:00Z", "1970-01-01T00:00:00+00:00"},
        {"2025-03-01T12:00:00+02:00", "2025-03-01T10:00:00+00:00"},
        {"2024-02-29T20:30:01.5-05:45", "2024-03-01T02:15:01.500+00:00"},
        {"1969-12-31T23:59:59.000001Z", "1969-12-31T23:59:59.000001+00:00"},
        {"9999-12-31T23:59:59.123456789Z", "9999-12-31T23:59:59.123456+00:00"},
        {"2016-12-31T23:59:60Z", "2017-01-01T00:00:00+00:00"},
    };
    for (const Case& c : cases) {
        auto time = parse_rfc3339(c.text);
        ASSERT_TRUE(time) << c.text;
        EXPECT_EQ(to_rfc3339(*time), c.in_utc);
    }
    EXPECT_EQ(parse_rfc3339("2001-09-09T01:46:40Z")->time_since_epoch(), 1'000'000'000s);
}

TEST(Rfc3339, RejectsInvalidTimes) {
    for (std::string_view text :
         {"", "2025-03-01", "2025-03-01T08:15:30", "2025-02-29T00:00:00Z", "2025-13-01T00:00:00Z",
          "2025-03-01T24:00:00Z", "2025-03-01T08:15:30.Z", "2025-03-01T08:15:30Z ", "2025-3-01T08:15:30Z",
          "2025-03-01T08:15:30+0200"}) {
        EXPECT_FALSE(parse_rfc3339(text)) << text;
    }
}

}  // namespace
}  // namespace quillomar::base
