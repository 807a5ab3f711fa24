#include "base/environment.h"

#include <cstdlib>

#include "base/guarded.h"
#include "base/make_leaked.h"
#include "base/strings.h"
#include "base/utf8.h"

namespace quillomar::base {
namespace {

Guarded<std::optional<std::filesystem::path>>& chosen_home() {
    static auto& folder = make_leaked<Guarded<std::optional<std::filesystem::path>>>();
    return folder;
}

std::optional<std::filesystem::path> home() {
    if (auto chosen = data_home()) return chosen;
    const auto folder = environment("HOME");
    if (!folder || folder->empty()) return std::nullopt;
    return *folder;
}

}  // namespace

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

void set_data_home(std::optional<std::filesystem::path> folder) { chosen_home().set(std::move(folder)); }

std::optional<std::filesystem::path> data_home() { return chosen_home().get(); }

std::optional<std::filesystem::path> state_folder() {
    const auto folder = home();
    if (!folder) return std::nullopt;
    return *folder / ".quillomar";
}

std::filesystem::path application_support_folder() {
    return home().value_or(".") / "Library" / "Application Support" / "Quillomar";
}

std::optional<std::filesystem::path> state_file(const char* variable, std::string_view name) {
    if (auto path = environment(variable)) return *path;
    auto folder = state_folder();
    if (!folder) return std::nullopt;
    return *folder / name;
}

}  // namespace quillomar::base
