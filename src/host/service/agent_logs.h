#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string_view>

/// The files into which the service manager lets the daemon print. Nobody else keeps them from filling the
/// disk over the months.
namespace quillomar::host {

inline constexpr std::string_view kOutputLog = "host.out.log";
inline constexpr std::string_view kErrorLog = "host.err.log";
/// So begins, after the time, the error log's last line from a daemon that couldn't start.
inline constexpr std::string_view kStartFailure = "[host] EXIT: daemon FAIL: ";

/// Nothing when HOME is unset.
std::optional<std::filesystem::path> agent_log_folder();

/// Whether this process's standard error goes there: it does in a daemon that the service manager has
/// started.
bool prints_to_agent_log();

/// Puts those that have grown long aside; see limit_log(). For a daemon that was started by hand it does
/// nothing.
void limit_agent_logs();

/// When the stream goes to this file and has made it longer than `longest`, the file becomes FILE.old, in
/// place of an earlier one, and the stream goes on in a new one.
void limit_log(int stream, const std::filesystem::path& file, std::uintmax_t longest);

}  // namespace quillomar::host
