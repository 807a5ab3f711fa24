#include "base/json_record.h"

#include <fmt/format.h>

namespace quillomar::base::json_detail {
namespace {

struct NameKind {
    std::string operator()(std::monostate) const { return "null"; }
    std::string operator()(bool) const { return "boolean"; }
    std::string operator()(const JsonValue::OtherNumber& number) const {
        return fmt::format("floating point `{}`", number.text);
    }
    std::string operator()(const std::string&) const { return "string"; }
    std::string operator()(const JsonValue::List&) const { return "sequence"; }
    std::string operator()(const JsonValue::Object&) const { return "map"; }
    std::string operator()(auto number) const { return fmt::format("integer `{}`", number); }
};

}  // namespace

JsonFault wrong_type(const JsonValue& found, std::string_view expected) {
    // Of the content only numbers show, because a text may be a secret.
    std::string kind = std::visit(NameKind(), found.content);
    return {fmt::format("invalid type: {}, expected {}", kind, expected), found.end};
}

JsonFault unknown_text(const JsonValue& found, std::span<const std::string_view> known) {
    auto* text = std::get_if<std::string>(&found.content);
    if (text == nullptr) return wrong_type(found, "a string");
    std::string expected;
    std::string_view separator = known.size() == 2 ? " or " : ", ";
    for (std::string_view name : known) {
        expected += fmt::format("{}`{}`", expected.empty() ? "" : separator, name);
    }
    std::string_view choice = known.size() > 2 ? "one of " : "";
    return {fmt::format("unknown variant `{}`, expected {}{}", printable(*text), choice, expected),
            found.end};
}

std::string array_expectation(std::string_view record, std::size_t fields) {
    return fmt::format("struct {} with {} element{}", record, fields, fields == 1 ? "" : "s");
}

}  // namespace quillomar::base::json_detail
