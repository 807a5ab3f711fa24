#pragma once

#include <string>

#include "base/enumerators.h"
#include "base/strings.h"

namespace quillomar::app {

/// Returns an enumeration value's name for log lines, such as "pendingApproval" for PendingApproval.
template <typename Enum>
std::string logged_name(Enum value) {
    std::string name(base::enumerator_name(value));
    name.replace(0, 1, base::lower_case(name.substr(0, 1)));
    return name;
}

}  // namespace quillomar::app
