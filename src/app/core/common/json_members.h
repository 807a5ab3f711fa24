#pragma once

#include <algorithm>
#include <string>
#include <string_view>

#include "base/json_value.h"

/// Reading JSON of others member by member, where a record would take it whole or not at all.
namespace quillomar::app {

/// Null when it isn't there.
inline const base::JsonValue& member(const base::JsonValue::Object& object, std::string_view key) {
    static const base::JsonValue kNull;
    const auto found = std::ranges::find(object, key, &base::JsonValue::Member::key);
    return found == object.end() ? kNull : found->value;
}

/// The value as a `std::string`, `bool`, `JsonValue::Object` …; a null pointer when it is something else.
template <typename T>
const T* as(const base::JsonValue& value) {
    return std::get_if<T>(&value.content);
}
inline bool is_null(const base::JsonValue& value) { return as<std::monostate>(value) != nullptr; }

/// A member's text; empty when it is something else.
inline std::string text_member(const base::JsonValue::Object& object, std::string_view key) {
    const auto* const text = as<std::string>(member(object, key));
    return text ? *text : std::string();
}

/// The texts of a list; none for anything else.
inline std::vector<std::string> texts_of(const base::JsonValue& value) {
    std::vector<std::string> texts;
    const auto* const list = as<base::JsonValue::List>(value);
    for (const base::JsonValue& each : list ? *list : base::JsonValue::List()) {
        if (const auto* const text = as<std::string>(each)) texts.push_back(*text);
    }
    return texts;
}

}  // namespace quillomar::app
