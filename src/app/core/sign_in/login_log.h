#pragma once

#include <fmt/format.h>

#include <string>

#include "base/json_record.h"

namespace quillomar::app {

/// A line about a sign-in. No password, code or token ever stands in it.
template <typename... Values>
void log_login(fmt::format_string<Values...> format, Values&&... values) {
    fmt::print(stderr, "[Quillomar][login] {}\n", fmt::format(format, std::forward<Values>(values)...));
}

/// How log lines write an enumeration's value: "pending2Fa".
template <typename Enum>
std::string logged_name(Enum value) {
    std::string name(base::json_text_of(value));
    if (!name.empty()) name[0] = static_cast<char>(std::tolower(name[0]));
    return name;
}

}  // namespace quillomar::app
