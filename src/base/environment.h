#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

/// Settings from the environment, as they are at the moment of the call. A value that is not UTF-8 counts as
/// unset.
namespace quillomar::base {

/// The value as it stands, also when it is empty.
std::optional<std::string> environment(const char* variable);

/// The value without the white space around it; a blank one counts as unset.
std::optional<std::string> trimmed_environment(const char* variable);

/// Takes this folder for HOME from now on. Only what is here knows of it: the environment itself never
/// changes while threads read it.
void set_data_home(std::optional<std::filesystem::path> folder);
std::optional<std::filesystem::path> data_home();

/// The folder in which the programs keep their state, `.quillomar` in HOME; nothing when HOME is unset or
/// empty.
std::optional<std::filesystem::path> state_folder();

/// The app's folder for what belongs to its user, somewhere in HOME.
std::filesystem::path application_support_folder();

/// The path that `variable` gives, else the file `name` in the state folder.
std::optional<std::filesystem::path> state_file(const char* variable, std::string_view name);

}  // namespace quillomar::base
