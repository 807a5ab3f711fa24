#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

/// Reads the environment at the time of the call. Values that aren't valid UTF-8 count as unset.
namespace quillomar::base {

/// Returns the value, even if it is empty.
std::optional<std::string> environment(const char* variable);

/// Returns the value without surrounding whitespace, or std::nullopt if nothing remains.
std::optional<std::string> trimmed_environment(const char* variable);

/// Replaces HOME for all functions in this file. Doesn't change the environment itself, because other threads
/// may be reading it.
void set_data_home(std::optional<std::filesystem::path> folder);
std::optional<std::filesystem::path> data_home();

/// Returns the folder with the programs' state: `.quillomar` in HOME. Returns std::nullopt if HOME is unset
/// or empty.
std::optional<std::filesystem::path> state_folder();

/// Returns the folder for the app's user data, which is in HOME.
std::filesystem::path application_support_folder();

/// Returns the path in `variable`, or the path of `name` in the state folder if the variable isn't set.
std::optional<std::filesystem::path> state_file(const char* variable, std::string_view name);

}  // namespace quillomar::base
