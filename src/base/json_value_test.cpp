#include "base/json_value.h"

#include <gtest/gtest.h>

namespace quillomar::base {
namespace {

std::string error_of(std::string_view document) {
    auto json = parse_json(document);
    return json ? "" : json.error().in(document);
}

TEST(JsonValue, RejectsAnythingButExactlyOneValue) {
    using namespace std::string_view_literals;
    for (std::string_view document :
         {""sv, " "sv, "{"sv, "[1,]"sv, "{\"a\":1,}"sv, "1 2"sv, "{}\0{}"sv, "{}\0"sv, "\xEF\xBB\xBF{}"sv,
          "\"\xFF\""sv, "\"\n\""sv, "\"\\ud800\""sv, "01"sv, "nul"sv}) {
        EXPECT_NE(error_of(document), "") << document;
    }
}

TEST(JsonValue, LimitsNestingDepth) {
    auto nested = [](std::size_t levels) { return std::string(levels, '[') + std::string(levels, ']'); };
    EXPECT_EQ(error_of(nested(127)), "");
    EXPECT_EQ(error_of(nested(128)), "recursion limit exceeded at line 1 column 128");
    EXPECT_NE(error_of(std::string(1 << 20, '[')), "");
}

TEST(JsonValue, ErrorsDontQuoteTheDocument) {
    for (std::string_view document :
         {R"({"token":"secret)", R"({"token":"secret" "x"})", R"({"token":secret})"}) {
        std::string error = error_of(document);
        EXPECT_NE(error.find(" at line 1 column "), std::string::npos) << error;
        EXPECT_EQ(error.find("secret"), std::string::npos) << error;
    }
}

}  // namespace
}  // namespace quillomar::base
