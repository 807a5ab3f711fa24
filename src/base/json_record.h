#pragma once

#include <algorithm>
#include <array>
#include <bit>
#include <concepts>
#include <map>
#include <optional>
#include <span>
#include <tuple>
#include <type_traits>
#include <utility>
#include <variant>

#include "base/debug_form.h"
#include "base/json_value.h"
#include "base/result.h"
#include "base/rfc3339.h"

/// Records that are stored or sent as JSON. A record lists its fields once:
///
///     struct OneTimeStoreFile {
///         std::uint32_t version;
///         std::vector<OneTimeEntryRecord> codes;
///         JSON_RECORD(OneTimeStoreFile, version, codes)
///     };
///
/// The compiler reports a field that isn't listed. Optional fields may be missing or null in JSON. All others
/// are required. If a field has another name in JSON, or other rules, the list says so (see json_field
/// below):
///
///     JSON_RECORD(DeviceRecord, also(id, "deviceId"), camel(owner_user_id), or_default(camel(can_connect)))
///
/// For an enumeration, define the strings of its values in a function next to it. If there are several
/// strings for a value, the first one is written:
///
///     constexpr auto json_texts(Mode) {
///         return std::to_array<JsonText<Mode>>({{"one_time", Mode::OneTime}});
///     }
///
/// If the strings are the names of the enumerators, use JSON_ENUM:
///
///     enum class Mode { OneTime, Permanent };
///     JSON_ENUM(Mode)
///
/// If a document has several possible forms, the first one that fits is used:
///
///     struct LoginResponse {
///         std::variant<AuthSessionResponse, TotpLoginChallenge> form;
///         JSON_FORMS(LoginResponse, form)
///     };
///
/// The functions that use the fields are templates, so they are only compiled where they are needed.
#define JSON_RECORD(name, ...)                                               \
    [[maybe_unused]] static constexpr std::string_view json_name = #name;    \
    static constexpr std::string_view json_field_names = #__VA_ARGS__;       \
    template <typename Self = name>                                          \
    auto json_fields() {                                                     \
        using namespace ::quillomar::base::json_field;                       \
        return ::quillomar::base::json_detail::fields_of<Self>(__VA_ARGS__); \
    }                                                                        \
    template <typename Self = name>                                          \
    auto json_fields() const {                                               \
        using namespace ::quillomar::base::json_field;                       \
        return ::quillomar::base::json_detail::fields_of<Self>(__VA_ARGS__); \
    }                                                                        \
    bool operator==(const name&) const = default;
#define JSON_FORMS(name, member)                               \
    static constexpr std::string_view json_forms_name = #name; \
    auto& json_forms() { return member; }                      \
    const auto& json_forms() const { return member; }          \
    bool operator==(const name&) const = default;

#define JSON_ENUM(type)                                     \
    template <std::same_as<type> Enum>                      \
    constexpr auto json_texts(Enum) {                       \
        return ::quillomar::base::enumerator_texts<Enum>(); \
    }

namespace quillomar::base {

template <typename Enum>
using JsonText = std::pair<std::string_view, Enum>;

template <typename Enum>
constexpr auto enumerator_texts() {
    constexpr auto& names = kEnumeratorNames<Enum>;
    static_assert(std::ranges::none_of(names, &std::string_view::empty), "number the enumerators from 0");
    std::array<JsonText<Enum>, names.size()> texts;
    for (std::size_t i = 0; i < names.size(); ++i) texts[i] = {names[i], static_cast<Enum>(i)};
    return texts;
}

/// Parses a document that contains one record, list or map. Ignores unknown keys. Returns an error if a field
/// is repeated, missing or has the wrong type. The error is a one-line message that ends with the position.
template <typename Value>
std::expected<Value, std::string> read_json(std::string_view document);

/// Returns the value as JSON, with its fields in order and without empty optional ones. With `indent`, each
/// field is on its own line.
template <typename Value>
std::string write_json(const Value& value, int indent = -1);

/// Return the string of an enumerator, and the enumerator for a string.
template <typename Enum>
constexpr std::string_view json_text_of(Enum value) {
    for (auto [text, meant] : json_texts(value)) {
        if (meant == value) return text;
    }
    return "";
}
template <typename Enum>
constexpr std::optional<Enum> json_value_of(std::string_view text) {
    for (auto [known, meant] : json_texts(Enum())) {
        if (known == text) return meant;
    }
    return std::nullopt;
}

/// The rules for a field in the list of a JSON_RECORD. They can be combined.
namespace json_field {

struct Rules {
    std::string_view written;  ///< name in JSON, if it differs
    bool camel_case = false;
    std::array<std::string_view, 2> also_read;
    bool may_be_missing = false;
    bool null_when_empty = false;
};

template <typename T>
struct Field {
    T& value;
    Rules rules;
};
template <typename T>
Field<T> field(T& value) {
    return {value, {}};
}
template <typename T>
Field<T> field(Field<T>&& described) {
    return described;
}

/// The name in JSON is in camel case (`ownerUserId`). When reading, the name in the code is accepted, too.
auto camel(auto&& plain) {
    auto described = field(std::forward<decltype(plain)>(plain));
    described.rules.camel_case = true;
    return described;
}
/// The field has another name in JSON.
auto named(auto&& plain, std::string_view name) {
    auto described = field(std::forward<decltype(plain)>(plain));
    described.rules.written = name;
    return described;
}
/// These names are accepted when reading, too.
auto also(auto&& plain, std::string_view name, std::string_view another = "") {
    auto described = field(std::forward<decltype(plain)>(plain));
    described.rules.also_read = {name, another};
    return described;
}
/// The field may be missing, but not null. If it is missing, it keeps its default value.
auto or_default(auto&& plain) {
    auto described = field(std::forward<decltype(plain)>(plain));
    described.rules.may_be_missing = true;
    return described;
}
/// An empty optional field is written as null instead of being omitted.
auto or_null(auto&& plain) {
    auto described = field(std::forward<decltype(plain)>(plain));
    described.rules.null_when_empty = true;
    return described;
}

}  // namespace json_field

namespace json_detail {

template <typename T>
concept Record = requires { T::json_field_names; };
template <typename T>
concept Forms = requires { T::json_forms_name; };

/// Converts to any type.
struct AnyValue {
    template <typename T>
    operator T() const;
};
/// Returns true if the record has at least this many fields.
template <typename T, std::size_t... numbers>
constexpr bool has_fields(std::index_sequence<numbers...>) {
    return requires { T{(void(numbers), AnyValue())...}; };
}

template <typename T, typename... Fields>
auto fields_of(Fields&&... fields) {
    static_assert(!has_fields<T>(std::make_index_sequence<sizeof...(Fields) + 1>()),
                  "JSON_RECORD must list all fields");
    return std::tuple(json_field::field(std::forward<Fields>(fields))...);
}

/// The names of one field in JSON.
struct Keys {
    Keys(std::string_view list, std::size_t index, const json_field::Rules& rules);
    bool include(std::string_view key) const;

    std::string written;
    std::array<std::string_view, 3> also_read;
};

JsonFault wrong_type(const JsonValue& found, std::string_view expected);
JsonFault unknown_text(const JsonValue& found, std::span<const std::string_view> known);
JsonFault wrong_length(std::size_t length, std::string_view record, std::size_t fields, std::size_t at);
JsonFault no_form(std::string_view name);

template <typename T>
Outcome<JsonFault> read(const JsonValue& json, T& value);

/// Reads the field with this index.
template <typename Fields>
Outcome<JsonFault> read_field(Fields fields, std::size_t index, const JsonValue& json) {
    Outcome<JsonFault> result;
    std::size_t i = 0;
    auto read_if_meant = [&](auto& field) {
        if (i++ == index) result = read(json, field.value);
    };
    std::apply([&](auto&... field) { (read_if_meant(field), ...); }, fields);
    return result;
}

template <Record T>
Outcome<JsonFault> read_record(const JsonValue& json, T& record) {
    auto fields = record.json_fields();
    constexpr std::size_t count = std::tuple_size_v<decltype(fields)>;
    const auto rules = std::apply([](auto&... field) { return std::array{field.rules...}; }, fields);
    if (auto* list = std::get_if<JsonValue::List>(&json.content)) {
        std::size_t end = list->size();
        while (end < count && rules[end].may_be_missing) ++end;
        if (end != count) return fail(wrong_length(end, T::json_name, count, json.end));
        for (std::size_t i = 0; i < list->size(); ++i) TRY_DO(read_field(fields, i, (*list)[i]));
        return {};
    }
    auto* object = std::get_if<JsonValue::Object>(&json.content);
    if (object == nullptr) return fail(wrong_type(json, "struct " + std::string(T::json_name)));

    std::vector<Keys> keys;
    keys.reserve(count);
    for (std::size_t i = 0; i < count; ++i) keys.emplace_back(T::json_field_names, i, rules[i]);
    std::array<bool, count> seen{};
    for (const auto& [key, member] : *object) {
        std::size_t i = 0;
        while (i < count && !keys[i].include(key)) ++i;
        if (i == count) continue;
        if (std::exchange(seen[i], true))
            return fail(JsonFault{"duplicate field `" + keys[i].written + "`", member.end});
        TRY_DO(read_field(fields, i, member));
    }
    for (std::size_t i = 0; i < count; ++i) {
        if (seen[i] || rules[i].may_be_missing) continue;
        JsonValue absent;
        if (!read_field(fields, i, absent))  // only an optional field takes null
            return fail(JsonFault{"missing field `" + keys[i].written + "`", json.end});
    }
    return {};
}

/// Uses the first form that fits. The errors of the other forms are dropped.
template <typename... Choices>
Outcome<JsonFault> read_forms(const JsonValue& json, std::variant<Choices...>& value, std::string_view name) {
    if ((read(json, value.template emplace<Choices>()) || ...)) return {};
    return fail(no_form(name));
}

template <typename Enum>
Outcome<JsonFault> read_enum(const JsonValue& json, Enum& value) {
    // The string may also be the only key of an object, with the value null.
    auto* object = std::get_if<JsonValue::Object>(&json.content);
    bool wrapped = object != nullptr && object->size() == 1 &&
                   std::holds_alternative<std::monostate>(object->front().value.content);
    auto* text = wrapped ? &object->front().key : std::get_if<std::string>(&json.content);
    auto meant = text != nullptr ? json_value_of<Enum>(*text) : std::nullopt;
    if (meant) {
        value = *meant;
        return {};
    }
    std::vector<std::string_view> known;
    for (auto [known_text, value_of_text] : json_texts(value)) known.push_back(known_text);
    return fail(unknown_text(json, known));
}

/// Copies the value if it has exactly this type.
template <typename T>
Outcome<JsonFault> read_scalar(const JsonValue& json, T& value, std::string_view expected) {
    auto* found = std::get_if<T>(&json.content);
    if (found == nullptr) return fail(wrong_type(json, expected));
    value = *found;
    return {};
}

/// Returns the name of the type, such as "u32" or "i64".
template <std::integral T>
constexpr std::string_view integer_type() {
    constexpr std::array<std::string_view, 8> names = {"u8", "u16", "u32", "u64", "i8", "i16", "i32", "i64"};
    return names[static_cast<std::size_t>(std::countr_zero(sizeof(T))) + (std::is_signed_v<T> ? 4 : 0)];
}

template <std::integral T>
Outcome<JsonFault> read_integer(const JsonValue& json, T& value) {
    auto take_over = [&](auto number) {
        bool fits = std::in_range<T>(number);
        if (fits) value = static_cast<T>(number);
        return fits;
    };
    auto* positive = std::get_if<std::uint64_t>(&json.content);
    auto* negative = std::get_if<std::int64_t>(&json.content);
    bool taken = positive != nullptr ? take_over(*positive) : negative != nullptr && take_over(*negative);
    return taken ? Outcome<JsonFault>() : fail(wrong_type(json, integer_type<T>()));
}

Outcome<JsonFault> read_float(const JsonValue& json, double& value);
Outcome<JsonFault> read_time(const JsonValue& json, UtcTime& value);
/// Returns null for values that aren't finite numbers.
JsonValue write_float(double value);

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
    } else if constexpr (std::is_integral_v<T>) {
        return read_integer(json, value);
    } else if constexpr (std::is_same_v<T, double>) {
        return read_float(json, value);
    } else if constexpr (std::is_same_v<T, UtcTime>) {
        return read_time(json, value);
    } else if constexpr (std::is_same_v<T, JsonValue>) {
        value = json;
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
    } else if constexpr (Forms<T>) {
        return read_forms(json, value.json_forms(), T::json_forms_name);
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
    } else if constexpr (std::is_integral_v<T>) {
        if (std::cmp_less(value, 0)) return {static_cast<std::int64_t>(value)};
        return {static_cast<std::uint64_t>(value)};
    } else if constexpr (std::is_same_v<T, double>) {
        return write_float(value);
    } else if constexpr (std::is_same_v<T, UtcTime>) {
        return {to_rfc3339(value)};
    } else if constexpr (std::is_same_v<T, JsonValue>) {
        return value;
    } else if constexpr (std::is_convertible_v<T, std::string_view>) {
        return {std::string(value)};
    } else if constexpr (std::is_enum_v<T>) {
        return {std::string(json_text_of(value))};
    } else if constexpr (debug_detail::IsSpecialisation<T, std::vector>::value) {
        JsonValue::List list;
        for (const auto& item : value) list.push_back(write(item));
        return {std::move(list)};
    } else if constexpr (debug_detail::IsSpecialisation<T, std::map>::value) {
        JsonValue::Object object;
        for (const auto& [key, member] : value) object.push_back({key, write(member)});
        return {std::move(object)};
    } else if constexpr (Forms<T>) {
        return std::visit([](const auto& form) { return write(form); }, value.json_forms());
    } else {
        JsonValue::Object object;
        std::size_t i = 0;
        auto write_field = [&](const auto& field) {
            Keys keys(T::json_field_names, i++, field.rules);
            JsonValue written = write(field.value);
            if (std::holds_alternative<std::monostate>(written.content) && !field.rules.null_when_empty)
                return;
            object.push_back({std::move(keys.written), std::move(written)});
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
