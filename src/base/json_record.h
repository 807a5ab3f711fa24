#pragma once

#include <array>
#include <concepts>
#include <map>
#include <optional>
#include <span>
#include <tuple>
#include <type_traits>
#include <utility>

#include "base/debug_form.h"
#include "base/json_value.h"
#include "base/result.h"

/// Records that are kept or sent as JSON. A record lists its fields once, in its body:
///
///     struct OneTimeStoreFile {
///         std::uint32_t version;
///         std::vector<OneTimeEntryRecord> codes;
///         JSON_RECORD(OneTimeStoreFile, version, codes)
///     };
///
/// An optional field may be missing or null; every other one is required. An enumeration has its texts in a
/// function beside it:
///
///     constexpr auto json_texts(Mode) {
///         return std::to_array<JsonText<Mode>>({{"one_time", Mode::OneTime}});
///     }
#define JSON_RECORD(name, ...)                                         \
    static constexpr std::string_view json_name = #name;               \
    static constexpr std::string_view json_field_names = #__VA_ARGS__; \
    auto json_fields() { return std::tie(__VA_ARGS__); }               \
    auto json_fields() const { return std::tie(__VA_ARGS__); }         \
    bool operator==(const name&) const = default;

namespace quillomar::base {

template <typename Enum>
using JsonText = std::pair<std::string_view, Enum>;

/// Reads a document that holds one record, list or map and nothing else. Keys that name no field are skipped;
/// a field that is repeated, missing or of the wrong type fails the whole read. The error is one line of text
/// that ends with the place of the fault.
template <typename Value>
std::expected<Value, std::string> read_json(std::string_view document);

/// The value as a JSON text: the fields in their order, without the optional ones that are empty. With
/// `indent` each stands on a line of its own.
template <typename Value>
std::string write_json(const Value& value, int indent = -1);

namespace json_detail {

template <typename T>
concept Record = requires {
    T::json_field_names;
};

JsonFault wrong_type(const JsonValue& found, std::string_view expected);
JsonFault unknown_text(const JsonValue& found, std::span<const std::string_view> known);
/// "struct Name with 3 elements"
std::string array_expectation(std::string_view record, std::size_t fields);

template <typename T>
Outcome<JsonFault> read(const JsonValue& json, T& value);

/// Reads the field with this number.
template <typename Fields>
Outcome<JsonFault> read_field(Fields fields, std::size_t index, const JsonValue& json) {
    Outcome<JsonFault> result;
    std::size_t i = 0;
    auto read_if_meant = [&](auto& field) {
        if (i++ == index) result = read(json, field);
    };
    std::apply([&](auto&... field) { (read_if_meant(field), ...); }, fields);
    return result;
}

template <Record T>
Outcome<JsonFault> read_record(const JsonValue& json, T& record) {
    auto fields = record.json_fields();
    constexpr std::size_t count = std::tuple_size_v<decltype(fields)>;
    if (auto* list = std::get_if<JsonValue::List>(&json.content)) {
        if (list->size() != count) {
            std::string expected = array_expectation(T::json_name, count);
            return fail(JsonFault{"invalid length " + std::to_string(list->size()) + ", expected " + expected,
                                  json.end});
        }
        for (std::size_t i = 0; i < count; ++i) TRY_DO(read_field(fields, i, (*list)[i]));
        return {};
    }
    auto* object = std::get_if<JsonValue::Object>(&json.content);
    if (object == nullptr) return fail(wrong_type(json, "struct " + std::string(T::json_name)));

    std::array<bool, count> seen{};
    for (const auto& [key, member] : *object) {
        std::size_t i = 0;
        while (i < count && listed_name(T::json_field_names, i) != key) ++i;
        if (i == count) continue;
        if (std::exchange(seen[i], true)) return fail(JsonFault{"duplicate field `" + key + "`", member.end});
        TRY_DO(read_field(fields, i, member));
    }
    for (std::size_t i = 0; i < count; ++i) {
        if (seen[i]) continue;
        JsonValue absent;
        if (!read_field(fields, i, absent)) {  // only an optional field takes null
            return fail(JsonFault{"missing field `" + std::string(listed_name(T::json_field_names, i)) + "`",
                                  json.end});
        }
    }
    return {};
}

template <typename Enum>
Outcome<JsonFault> read_enum(const JsonValue& json, Enum& value) {
    constexpr auto texts = json_texts(Enum());
    auto* text = std::get_if<std::string>(&json.content);
    std::array<std::string_view, texts.size()> known;
    for (std::size_t i = 0; i < texts.size(); ++i) {
        known[i] = texts[i].first;
        if (text == nullptr || *text != known[i]) continue;
        value = texts[i].second;
        return {};
    }
    return fail(unknown_text(json, known));
}

/// Takes the value over when it has exactly this type.
template <typename T>
Outcome<JsonFault> read_scalar(const JsonValue& json, T& value, std::string_view expected) {
    auto* found = std::get_if<T>(&json.content);
    if (found == nullptr) return fail(wrong_type(json, expected));
    value = *found;
    return {};
}

template <typename T>
Outcome<JsonFault> read(const JsonValue& json, T& value) {
    if constexpr (debug_detail::IsSpecialisation<T, std::optional>::value) {
        value.reset();
        if (std::holds_alternative<std::monostate>(json.content)) return {};
        return read(json, value.emplace());
    } else if constexpr (std::is_same_v<T, bool>) {
        return read_scalar(json, value, "a boolean");
    } else if constexpr (std::is_same_v<T, std::string>) {
        return read_scalar(json, value, "a string");
    } else if constexpr (std::is_same_v<T, std::uint64_t>) {
        return read_scalar(json, value, "u64");
    } else if constexpr (std::is_same_v<T, std::uint32_t>) {
        std::uint64_t wide = 0;
        TRY_DO(read_scalar(json, wide, "u32"));
        value = static_cast<std::uint32_t>(wide);
        if (value != wide) return fail(wrong_type(json, "u32"));
        return {};
    } else if constexpr (std::is_enum_v<T>) {
        return read_enum(json, value);
    } else if constexpr (debug_detail::IsSpecialisation<T, std::vector>::value) {
        auto* list = std::get_if<JsonValue::List>(&json.content);
        if (list == nullptr) return fail(wrong_type(json, "a sequence"));
        value.clear();
        for (const JsonValue& item : *list) TRY_DO(read(item, value.emplace_back()));
        return {};
    } else if constexpr (debug_detail::IsSpecialisation<T, std::map>::value) {
        auto* object = std::get_if<JsonValue::Object>(&json.content);
        if (object == nullptr) return fail(wrong_type(json, "a map"));
        value.clear();
        for (const auto& [key, member] : *object) TRY_DO(read(member, value[key]));
        return {};
    } else {
        return read_record(json, value);
    }
}

template <typename T>
JsonValue write(const T& value) {
    if constexpr (debug_detail::IsSpecialisation<T, std::optional>::value) {
        return value ? write(*value) : JsonValue();
    } else if constexpr (std::is_same_v<T, bool>) {
        return {value};
    } else if constexpr (std::unsigned_integral<T>) {
        return {std::uint64_t{value}};
    } else if constexpr (std::is_convertible_v<T, std::string_view>) {
        return {std::string(value)};
    } else if constexpr (std::is_enum_v<T>) {
        std::string text;
        for (auto [name, meant] : json_texts(value)) {
            if (meant == value) text = name;
        }
        return {std::move(text)};
    } else if constexpr (debug_detail::IsSpecialisation<T, std::vector>::value) {
        JsonValue::List list;
        for (const auto& item : value) list.push_back(write(item));
        return {std::move(list)};
    } else if constexpr (debug_detail::IsSpecialisation<T, std::map>::value) {
        JsonValue::Object object;
        for (const auto& [key, member] : value) object.push_back({key, write(member)});
        return {std::move(object)};
    } else {
        JsonValue::Object object;
        std::size_t i = 0;
        auto write_field = [&](const auto& field) {
            std::string_view name = listed_name(T::json_field_names, i++);
            JsonValue written = write(field);
            if (std::holds_alternative<std::monostate>(written.content)) return;
            object.push_back({std::string(name), std::move(written)});
        };
        std::apply([&](const auto&... field) { (write_field(field), ...); }, value.json_fields());
        return {std::move(object)};
    }
}

}  // namespace json_detail

template <typename Value>
std::expected<Value, std::string> read_json(std::string_view document) {
    auto json = parse_json(document);
    if (!json) return fail(json.error().in(document));
    Value value{};
    auto read = json_detail::read(*json, value);
    if (!read) return fail(read.error().in(document));
    return value;
}

template <typename Value>
std::string write_json(const Value& value, int indent) {
    return json_text(json_detail::write(value), indent);
}

}  // namespace quillomar::base
