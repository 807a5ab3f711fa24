#pragma once

#include <fmt/format.h>

#include "app/core/common/app_logger.h"

namespace quillomar::app {

/// Logs a line about a sign-in. Never pass passwords, codes or tokens.
template <typename... Values>
void log_login(fmt::format_string<Values...> format, Values&&... values) {
    log_info("login", fmt::format(format, std::forward<Values>(values)...));
}

}  // namespace quillomar::app
