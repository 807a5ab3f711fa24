#pragma once

#include <QDateTime>
#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

/// The app's own log: one line per entry, in five rotating files of about 2 MiB. Failures to write it are
/// ignored.
namespace quillomar::app {

/// Starts the log in log_directory(). Entries are dropped before this call, and if it fails.
void init_app_logger(std::string_view app_version);

/// `tag` is the area that the entry belongs to, such as "session".
void log_info(std::string_view tag, std::string_view message);
void log_warn(std::string_view tag, std::string_view message, std::string_view error = {});
/// Logs only the first line of `stack` that isn't blank.
void log_error(std::string_view tag, std::string_view message, std::string_view error = {},
               std::string_view stack = {});

/// Returns QUILLOMAR_LOG_DIR, or Library/Logs/Quillomar in HOME.
std::filesystem::path log_directory();
/// Returns the current log file. Empty if there is no log.
std::filesystem::path log_file_path();
/// Returns the existing files, the newest one first.
std::vector<std::filesystem::path> existing_log_files();

enum class LogLevel { Info, Warn, Error };
/// Returns a single line, even if the arguments contain line breaks.
std::string format_log_line(const QDateTime& time, LogLevel level, std::string_view tag,
                            std::string_view message, std::string_view error = {},
                            std::string_view stack = {});

}  // namespace quillomar::app
