#include "platform/languages.h"

#include "base/environment.h"

namespace quillomar::platform {

/// Checks the variables in the same order as gettext.
std::optional<std::string> preferred_language() {
    for (const char* variable : {"LANGUAGE", "LC_ALL", "LC_MESSAGES", "LANG"}) {
        const std::string value = base::environment(variable).value_or("");
        const std::string language = value.substr(0, value.find_first_of(":.@"));
        if (!language.empty() && language != "C" && language != "POSIX") return language;
    }
    return std::nullopt;
}

}  // namespace quillomar::platform
