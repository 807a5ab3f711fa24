#pragma once

#include <cstdint>
#include <expected>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

namespace quillomar::base {

/// A JSON value as it stands in its document: the keys of an object keep their order, and repeated ones stay.
struct JsonValue {
    struct Member;
    /// A number with a fraction or an exponent, or one past 64 bits.
    struct OtherNumber {
        std::string text;
    };
    using List = std::vector<JsonValue>;
    using Object = std::vector<Member>;

    /// std::int64_t holds negative numbers only.
    std::variant<std::monostate, bool, std::uint64_t, std::int64_t, OtherNumber, std::string, List, Object>
        content;
    /// How many bytes of the document had been read when the value was complete.
    std::size_t end = 0;
};

struct JsonValue::Member {
    std::string key;
    JsonValue value;
};

/// What is wrong with a document, and after how many of its bytes.
struct JsonFault {
    static constexpr std::size_t kNowhere = static_cast<std::size_t>(-1);  ///< the whole document is

    std::string what;
    std::size_t at;

    /// One line of text that ends with " at line 1 column 5", unless the fault is nowhere in particular.
    std::string in(std::string_view document) const;
};

/// Reads a document of one value, at most 127 levels deep, with nothing but white space around it.
std::expected<JsonValue, JsonFault> parse_json(std::string_view document);

/// The value on one line, or with `indent` spaces a level. Bytes that are not UTF-8 become replacement
/// characters.
std::string json_text(const JsonValue& value, int indent = -1);

}  // namespace quillomar::base
