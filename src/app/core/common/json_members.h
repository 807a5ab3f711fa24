#pragma once

#include <algorithm>
#include <string>
#include <string_view>

#include "base/json_value.h"

/// Reads JSON from other programs member by member. A JSON_RECORD would reject the whole object if one member
/// is invalid.
namespace quillomar::app {

/// Returns a null value if the member doesn't exist.
inline const base::JsonValue& member(const base::JsonValue::Object& object, std::string_view key) {
    static const base::JsonValue kNull;
    const auto found = std::ranges::find(object, key, &base::JsonValue::Member::key);
    return found == object.end() ? kNull : found->value;
}

/// Returns the value as a `std::string`, `bool`, `JsonValue::Object` …, or nullptr if it has another type.
template <typename T>
const T* as(const base::JsonValue& value) {
    return std::get_if<T>(&value.content);
}
inline bool is_null(const base::JsonValue& value) { return as<std::monostate>(value) != nullptr; }

/// Returns an empty string if the member isn't a string.
inline std::string text_member(const base::JsonValue::Object& object, std::string_view key) {
    const auto* const text = as<std::string>(member(object, key));
    return text ? *text : std::string();
}

/// Returns the strings in a list. Returns an empty vector if the value isn't a list.
inline std::vector<std::string> texts_of(const base::JsonValue& value) {
    std::vector<std::string> texts;
    const auto* const list = as<base::JsonValue::List>(value);
    for (const base::JsonValue& each : list ? *list : base::JsonValue::List()) {
        if (const auto* const text = as<std::string>(each)) texts.push_back(*text);
    }
    return texts;
}

}  // namespace quillomar::app
