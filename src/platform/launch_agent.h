#pragma once

#include <expected>
#include <filesystem>
#include <map>
#include <optional>
#include <string>
#include <vector>

namespace quillomar::platform {

/// A program that runs in the background while the user is logged in, as described by its property list.
struct LaunchAgent {
    std::string label;
    std::vector<std::string> program_arguments;
    std::map<std::string, std::string> environment;
    bool restart_after_failure = false;
    bool restart_after_success = false;
    std::optional<std::filesystem::path> output, errors;

    static std::expected<LaunchAgent, std::string> read(const std::filesystem::path& property_list);
};

/// Returns the property list of the host daemon. It exists while remote control of this computer is allowed.
/// Returns std::nullopt if there is no home folder.
std::optional<std::filesystem::path> host_agent_file();

/// Returns true if the text is a valid label. Labels are also used as file names.
bool is_label(std::string_view text);

}  // namespace quillomar::platform
