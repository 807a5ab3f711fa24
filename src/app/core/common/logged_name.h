#pragma once

#include <string>

#include "base/json_record.h"
#include "base/strings.h"

namespace quillomar::app {

/// Returns an enumeration value's name for log lines, such as "pendingApproval" for PendingApproval.
template <typename Enum>
std::string logged_name(Enum value) {
    std::string name;
    if constexpr (requires { debug_enum_name(value); }) {
        name = debug_enum_name(value);
    } else {
        name = base::json_text_of(value);
    }
    name.replace(0, 1, base::lower_case(name.substr(0, 1)));
    return name;
}

}  // namespace quillomar::app
