#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string_view>

/// Limits the size of the daemon's logs. The service manager redirects the daemon's output into them, but
/// doesn't limit them, and they would eventually fill the disk.
namespace quillomar::host {

inline constexpr std::string_view kOutputLog = "host.out.log";
inline constexpr std::string_view kErrorLog = "host.err.log";
inline constexpr std::string_view kSessionLog = "host.session.log";
/// Marks the last line of a daemon that couldn't start, in the error log. Follows the time.
inline constexpr std::string_view kStartFailure = "[host] EXIT: daemon FAIL: ";

/// Returns std::nullopt if HOME isn't set.
std::optional<std::filesystem::path> agent_log_folder();

/// Returns true if this process's standard error is redirected to the error log, which means that the service
/// manager has started it.
bool prints_to_agent_log();

/// After this call, indented lines are written to a separate file. They describe the details of sessions,
/// several per second, and would soon replace all other lines. Call this only if prints_to_agent_log()
/// returns true.
void separate_session_log();

/// Rotates the log files that are too large; see limit_log(). Has no effect if the daemon was started
/// manually.
void limit_agent_logs();

/// Rotates `file` if it is larger than `max_size` and the stream writes to it: renames it to FILE.old,
/// replacing an earlier one, and redirects the stream to a new file.
void limit_log(int stream, const std::filesystem::path& file, std::uintmax_t max_size);

}  // namespace quillomar::host
