#include "base/json_record.h"

#include <fmt/format.h>

#include <algorithm>
#include <charconv>
#include <cmath>

#include "base/record_fields.h"

namespace quillomar::base::json_detail {
namespace {

std::string in_camel_case(std::string_view name) {
    std::string out;
    bool raise = false;
    for (char c : name) {
        if (c == '_') {
            raise = true;
            continue;
        }
        out += raise && c >= 'a' && c <= 'z' ? static_cast<char>(c - 'a' + 'A') : c;
        raise = false;
    }
    return out;
}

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

Keys::Keys(std::string_view list, std::size_t index, const json_field::Rules& rules) {
    std::string_view name = field_name(list, index);
    while (name.ends_with('_')) name.remove_suffix(1);
    written = rules.written.empty() ? name : rules.written;
    also_read = {rules.also_read[0], rules.also_read[1], {}};
    if (!rules.camel_case) return;
    written = in_camel_case(name);
    also_read[2] = name;
}

bool Keys::include(std::string_view key) const {
    if (key == written) return true;
    return !key.empty() && std::find(also_read.begin(), also_read.end(), key) != also_read.end();
}

JsonFault wrong_type(const JsonValue& found, std::string_view expected) {
    // Messages contain only numbers from the document, because a string may be a secret.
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

JsonFault wrong_length(std::size_t length, std::string_view record, std::size_t fields, std::size_t at) {
    return {fmt::format("invalid length {}, expected struct {} with {} element{}", length, record, fields,
                        fields == 1 ? "" : "s"),
            at};
}

JsonFault no_form(std::string_view name) {
    return {fmt::format("data did not match any variant of untagged enum {}", name), JsonFault::kNowhere};
}

Outcome<JsonFault> read_float(const JsonValue& json, double& value) {
    if (auto* positive = std::get_if<std::uint64_t>(&json.content)) {
        value = static_cast<double>(*positive);
    } else if (auto* negative = std::get_if<std::int64_t>(&json.content)) {
        value = static_cast<double>(*negative);
    } else if (auto* other = std::get_if<JsonValue::OtherNumber>(&json.content)) {
        std::from_chars(other->text.data(), other->text.data() + other->text.size(), value);
    } else {
        return fail(wrong_type(json, "f64"));
    }
    return {};
}

Outcome<JsonFault> read_time(const JsonValue& json, UtcTime& value) {
    auto* text = std::get_if<std::string>(&json.content);
    if (text == nullptr) return fail(wrong_type(json, "an RFC 3339 formatted date and time string"));
    auto time = parse_rfc3339(*text);
    if (!time) return fail(JsonFault{"input is not an RFC 3339 date and time", json.end});
    value = *time;
    return {};
}

JsonValue write_float(double value) {
    if (!std::isfinite(value)) return {};
    std::string text = fmt::format("{}", value);
    if (text.find_first_of(".e") == std::string::npos) text += ".0";
    return {JsonValue::OtherNumber{std::move(text)}};
}

}  // namespace quillomar::base::json_detail
