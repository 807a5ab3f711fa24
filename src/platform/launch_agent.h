#pragma once

#include <expected>
#include <filesystem>
#include <map>
#include <optional>
#include <string>
#include <vector>

namespace quillomar::platform {

/// A program that runs for as long as the person is logged in, as its property list describes it.
struct LaunchAgent {
    std::string label;
    std::vector<std::string> program_arguments;
    std::map<std::string, std::string> environment;
    bool restart_after_failure = false;
    bool restart_after_success = false;
    std::optional<std::filesystem::path> output, errors;

    static std::expected<LaunchAgent, std::string> read(const std::filesystem::path& property_list);
};

/// Whether a label can be a file's name too.
bool is_label(std::string_view text);

}  // namespace quillomar::platform
