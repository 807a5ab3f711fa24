#pragma once

#include <cstdint>
#include <expected>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

namespace quillomar::base {

/// A parsed JSON value. Objects keep the order of their keys, and repeated keys.
struct JsonValue {
    struct Member;
    /// A number with a fraction or an exponent, or one that doesn't fit into 64 bits.
    struct OtherNumber {
        std::string text;
    };
    using List = std::vector<JsonValue>;
    using Object = std::vector<Member>;

    /// std::int64_t is used only for negative numbers.
    std::variant<std::monostate, bool, std::uint64_t, std::int64_t, OtherNumber, std::string, List, Object>
        content;
    /// Position in the document after the value.
    std::size_t end = 0;
};

struct JsonValue::Member {
    std::string key;
    JsonValue value;
};

/// An error in a document, and its position in bytes.
struct JsonFault {
    /// the error concerns the whole document
    static constexpr std::size_t kNowhere = static_cast<std::size_t>(-1);

    std::string what;
    std::size_t at;

    /// Returns a one-line message that ends with " at line 1 column 5", unless the position is kNowhere.
    std::string in(std::string_view document) const;
};

/// Parses a document with a single value, up to 127 levels deep. Only whitespace may surround the value.
std::expected<JsonValue, JsonFault> parse_json(std::string_view document);

/// Returns the value on one line, or with `indent` spaces per level. Replaces bytes that aren't valid UTF-8.
std::string json_text(const JsonValue& value, int indent = -1);

}  // namespace quillomar::base
