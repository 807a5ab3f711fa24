#include "platform/linux/launchctl/autostart.h"

#include "base/environment.h"
#include "base/stored_file.h"

namespace quillomar::platform {
namespace {

std::filesystem::path entry_of(const std::string& label) {
    std::filesystem::path settings = base::environment("XDG_CONFIG_HOME").value_or("");
    if (!settings.is_absolute())
        settings = std::filesystem::path(base::environment("HOME").value_or("/")) / ".config";
    return settings / "autostart" / (label + ".desktop");
}

/// Escapes the argument for desktop entry files. They are decoded in three steps: string escapes, quotes, and
/// "%" codes.
std::string quoted(const std::string& argument) {
    std::string text = "\"";
    for (const char c : argument) {
        switch (c) {
            case '"':
            case '`':
            case '$': text += std::string("\\\\") + c; break;
            case '\\': text += "\\\\\\\\"; break;
            case '%': text += "%%"; break;
            default: text += c;
        }
    }
    return text + "\"";
}

}  // namespace

Outcome<base::IoError> run_at_login(const std::string& label, const std::vector<std::string>& command) {
    std::string entry = "[Desktop Entry]\nType=Application\nName=" + label + "\nNoDisplay=true\nExec=";
    for (const std::string& argument : command) entry += quoted(argument) + " ";
    entry.back() = '\n';
    const std::filesystem::path file = entry_of(label);
    TRY_DO(base::store_file(file, bytes_of(entry), 0666));
    return {};
}

void forget_at_login(const std::string& label) {
    std::error_code ignored;
    std::filesystem::remove(entry_of(label), ignored);
}

bool runs_at_login(const std::string& label) {
    std::error_code ignored;
    return std::filesystem::exists(entry_of(label), ignored);
}

}  // namespace quillomar::platform
