#include "base/utf8.h"

#include <gtest/gtest.h>

namespace quillomar::base {
namespace {

TEST(Utf8, AcceptsExactlyTheValidTexts) {
    for (std::string_view valid :
         {"", "abc", "é中😀", "\x7F", "\xED\x9F\xBF", "\xEE\x80\x80", "\xF4\x8F\xBF\xBF"}) {
        EXPECT_TRUE(is_utf8(valid)) << valid;
    }
    struct Case {
        const char* what;
        std::string_view text;
    };
    for (const Case& c : {Case{"a lone continuation byte", "a\x80"},
                          {"a character cut short", "\xE4\xB8"},
                          {"a slash in two bytes", "\xC0\xAF"},
                          {"a character in more bytes than it needs", "\xE0\x9F\xBF"},
                          {"half of a surrogate pair", "\xED\xA0\x80"},
                          {"beyond the last character", "\xF4\x90\x80\x80"}}) {
        EXPECT_FALSE(is_utf8(c.text)) << c.what;
    }
}

}  // namespace
}  // namespace quillomar::base
