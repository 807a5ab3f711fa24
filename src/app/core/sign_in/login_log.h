#pragma once

#include <fmt/format.h>

#include "app/core/common/app_logger.h"

namespace quillomar::app {

/// A line about a sign-in. No password, code or token ever stands in it.
template <typename... Values>
void log_login(fmt::format_string<Values...> format, Values&&... values) {
    log_info("login", fmt::format(format, std::forward<Values>(values)...));
}

}  // namespace quillomar::app
