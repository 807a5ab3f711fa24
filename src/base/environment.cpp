#include "base/environment.h"

#include <cstdlib>

#include "base/utf8.h"
#include "base/words.h"

namespace quillomar::base {

std::optional<std::string> environment(const char* variable) {
    const char* value = std::getenv(variable);
    if (value == nullptr || !is_utf8(std::string_view(value))) return std::nullopt;
    return value;
}

std::optional<std::string> trimmed_environment(const char* variable) {
    auto value = environment(variable);
    std::string_view trimmed = value ? trim(*value) : "";
    if (trimmed.empty()) return std::nullopt;
    return std::string(trimmed);
}

std::optional<std::filesystem::path> state_folder() {
    auto home = environment("HOME");
    if (!home || home->empty()) return std::nullopt;
    return std::filesystem::path(*home) / ".quillomar";
}

std::optional<std::filesystem::path> state_file(const char* variable, std::string_view name) {
    if (auto path = environment(variable)) return *path;
    auto folder = state_folder();
    if (!folder) return std::nullopt;
    return *folder / name;
}

}  // namespace quillomar::base
