#pragma once

#include <initializer_list>
#include <map>
#include <string>

#include "app/core/account/api_error.h"
#include "base/json_part.h"
#include "base/result.h"

/// Reading replies of the account service that may give a value under several names, and under all of them at
/// once.
namespace quillomar::app {

using Members = std::map<std::string, base::JsonValue>;

/// The first of these members that has a value.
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

/// Anything but a boolean says nothing.
inline std::optional<bool> boolean(const Members& members, const char* name) {
    const auto member = members.find(name);
    const bool* const value = member == members.end() ? nullptr : std::get_if<bool>(&member->second.content);
    return value ? std::optional(*value) : std::nullopt;
}

}  // namespace quillomar::app
