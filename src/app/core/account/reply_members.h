#pragma once

#include <initializer_list>
#include <map>
#include <string>

#include "app/core/account/api_error.h"
#include "base/json_part.h"
#include "base/result.h"

/// Helpers for replies in which the account service may send a value under several names, even under all of
/// them.
namespace quillomar::app {

using Members = std::map<std::string, base::JsonValue>;

/// Returns the first of these members that has a value.
template <typename T>
ApiResult<std::optional<T>> first_of(const Members& members, std::initializer_list<const char*> names) {
    for (const char* const name : names) {
        const auto member = members.find(name);
        if (member == members.end()) continue;
        auto value = base::read_part<std::optional<T>>(member->second);
        if (!value)
            return fail(AccountApiError{.error = "invalid_response", .message = std::move(value.error())});
        if (*value) return *value;
    }
    return std::nullopt;
}

/// Returns std::nullopt if the member isn't a boolean.
inline std::optional<bool> boolean(const Members& members, const char* name) {
    const auto member = members.find(name);
    const bool* const value = member == members.end() ? nullptr : std::get_if<bool>(&member->second.content);
    return value ? std::optional(*value) : std::nullopt;
}

}  // namespace quillomar::app
