#include "base/debug_form.h"

#include <gtest/gtest.h>

namespace quillomar::base {
namespace {

struct BadLength {
    std::size_t expected;
    std::size_t actual;
    DEBUG_FIELDS(BadLength, expected, actual)
};
struct Wrapped {
    std::variant<std::monostate, BadLength> inner;
    DEBUG_PAYLOAD(Wrapped, inner)
};
struct Gone {
    DEBUG_NAME(Gone)
};
enum class Axis { Vertical = 1, Both = 3 };

TEST(DebugForm, PrintsEveryKindOfValue) {
    EXPECT_EQ(debug(BadLength{16, 15}), "BadLength { expected: 16, actual: 15 }");
    EXPECT_EQ(debug(Wrapped{BadLength{1, 2}}), "Wrapped(BadLength { expected: 1, actual: 2 })");
    EXPECT_EQ(debug(std::variant<BadLength, Gone>(Gone{})), "Gone");
    EXPECT_EQ(debug(std::vector{Axis::Both, Axis::Vertical, Axis{2}}), "[Both, Vertical, ?]");
    EXPECT_EQ(debug(std::vector<int>{}), "[]");
    EXPECT_EQ(debug(std::optional<std::string>("x")), "Some(\"x\")");
    EXPECT_EQ(debug(std::optional<int>()), "None");
    EXPECT_EQ(debug(std::expected<void, Gone>()), "Ok(())");
    EXPECT_EQ(debug(std::expected<int, Gone>(std::unexpected(Gone{}))), "Err(Gone)");
    EXPECT_EQ(debug(std::int32_t{-10002}), "-10002");
    EXPECT_EQ(debug(30.0), "30.0");
    EXPECT_EQ(debug(std::chrono::milliseconds(1500)), "1.5s");
    EXPECT_EQ(debug(std::chrono::microseconds(33333)), "33.333ms");
}

TEST(DebugForm, EscapesControlCharacters) {
    EXPECT_EQ(debug("say \"hi\"\\\t\r\n"), R"("say \"hi\"\\\t\r\n")");
    EXPECT_EQ(debug_text(std::string_view("\0\x1b[2J\x7f", 6)), R"("\0\u{1b}[2J\u{7f}")");
    EXPECT_EQ(debug_text("中文 é"), "\"中文 é\"");
    EXPECT_EQ(debug_text("\xE2\x80\xAE"), R"("\u{202e}")");
    EXPECT_EQ(debug_text("\xff"), "\"\xEF\xBF\xBD\"");
    EXPECT_EQ(printable("a\"b\nc"), "a\"b\\nc");
}

TEST(DebugForm, PrettyFormPrintsOnePartPerLine) {
    EXPECT_EQ(debug_pretty(Wrapped{BadLength{1, 2}}),
              "Wrapped(\n    BadLength {\n        expected: 1,\n        actual: 2,\n    },\n)");
    EXPECT_EQ(debug_pretty(std::vector<int>{}), "[]");
}

}  // namespace
}  // namespace quillomar::base
