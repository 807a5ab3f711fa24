#pragma once

#include <QDateTime>
#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

/// The app's own log: a line for each entry, in five files of some 2 MiB that take turns. A log that can't be
/// written disturbs nobody.
namespace quillomar::app {

/// Begins the log in log_directory(). Before this, and when it fails, what is logged is dropped.
void init_app_logger(std::string_view app_version);

/// The `tag` names the area that speaks, such as "session".
void log_info(std::string_view tag, std::string_view message);
void log_warn(std::string_view tag, std::string_view message, std::string_view error = {});
/// Of the `stack` the first line that says something is kept.
void log_error(std::string_view tag, std::string_view message, std::string_view error = {},
               std::string_view stack = {});

/// QUILLOMAR_LOG_DIR, or Library/Logs/Quillomar in HOME.
std::filesystem::path log_directory();
/// Where the newest lines are; empty while there is no log.
std::filesystem::path log_file_path();
/// The files there are, the newest first.
std::vector<std::filesystem::path> existing_log_files();

enum class LogLevel { Info, Warn, Error };
/// One line, whatever the texts hold.
std::string format_log_line(const QDateTime& time, LogLevel level, std::string_view tag,
                            std::string_view message, std::string_view error = {},
                            std::string_view stack = {});

}  // namespace quillomar::app
