#include "app/core/common/app_logger.h"

#include <fcntl.h>
#include <fmt/format.h>

#include <QThreadPool>
#include <algorithm>
#include <utility>

#include "base/environment.h"
#include "base/files.h"
#include "base/guarded.h"
#include "base/make_leaked.h"
#include "base/strings.h"
#include "platform/platform_name.h"

namespace quillomar::app {
namespace {

namespace fs = std::filesystem;

constexpr std::uintmax_t kFullSize = 2 * 1024 * 1024;
constexpr int kOldFiles = 4;

/// The current log file. Empty if there is no log. The lock also protects the renaming of the files.
auto& log_file = base::make_leaked<base::Guarded<fs::path>>();

fs::path old_file(const fs::path& file, int age) {
    return file.parent_path() / fmt::format("quillomar.{}.log", age);
}

void rotate(const fs::path& file) {
    std::error_code failed;
    const auto size = fs::file_size(file, failed);
    if (failed || size < kFullSize) return;
    fs::remove(old_file(file, kOldFiles), failed);
    for (int age = kOldFiles - 1; age >= 1 && !failed; --age) {
        if (fs::exists(old_file(file, age), failed))
            fs::rename(old_file(file, age), old_file(file, age + 1), failed);
    }
    if (!failed) fs::rename(file, old_file(file, 1), failed);
}

void write_log_line(LogLevel level, std::string_view tag, std::string_view message, std::string_view error,
                    std::string_view stack) {
    const std::string line =
        format_log_line(QDateTime::currentDateTime(), level, tag, message, error, stack) + '\n';
    auto file = log_file.read([](const fs::path& path) -> std::expected<base::FileDescriptor, base::IoError> {
        if (path.empty()) return {};
        rotate(path);
        return base::open_file(path, O_WRONLY | O_APPEND | O_CREAT, 0600);
    });
    if (!file || !*file || !base::write_all(*file, bytes_of(line)) || level == LogLevel::Info) return;
    // Flush in the background, so that callers don't wait for the disk.
    const auto written = std::make_shared<base::FileDescriptor>(*std::move(file));
    QThreadPool::globalInstance()->start([written] { std::ignore = base::flush_to_disk(*written); });
}

std::string_view label_of(LogLevel level) {
    switch (level) {
        case LogLevel::Info: return "INFO ";
        case LogLevel::Warn: return "WARN ";
        case LogLevel::Error: return "ERROR";
    }
    std::unreachable();
}

std::string on_one_line(std::string_view text) {
    std::string line(text);
    std::ranges::replace_if(line, [](char c) { return c == '\r' || c == '\n' || c == '\t'; }, ' ');
    return line;
}

std::string_view first_line_with_text(std::string_view text) {
    while (!text.empty()) {
        const std::string_view line = text.substr(0, text.find('\n'));
        if (!base::trim(line).empty()) return line;
        text.remove_prefix(std::min(line.size() + 1, text.size()));
    }
    return {};
}

}  // namespace

void init_app_logger(std::string_view app_version) {
    const fs::path folder = log_directory();
    log_file.set({});
    if (const auto made = base::create_folders(folder); !made) {
        fmt::print(stderr, "[AppLogger] init failed: {}\n", made.error().message());
        return;
    }
    log_file.set(folder / "quillomar.log");
    log_info("app", fmt::format("app start · platform={} · version={} · logDir={}", platform::kPlatformKey,
                                app_version, folder.string()));
}

void log_info(std::string_view tag, std::string_view message) {
    write_log_line(LogLevel::Info, tag, message, {}, {});
}
void log_warn(std::string_view tag, std::string_view message, std::string_view error) {
    write_log_line(LogLevel::Warn, tag, message, error, {});
}
void log_error(std::string_view tag, std::string_view message, std::string_view error,
               std::string_view stack) {
    write_log_line(LogLevel::Error, tag, message, error, stack);
}

fs::path log_directory() {
    if (const auto folder = base::trimmed_environment("QUILLOMAR_LOG_DIR")) return *folder;
    return fs::path(base::trimmed_environment("HOME").value_or(".")) / "Library" / "Logs" / "Quillomar";
}

fs::path log_file_path() {
    return log_file.read([](const fs::path& file) { return file; });
}

std::vector<fs::path> existing_log_files() {
    return log_file.read([](const fs::path& file) -> std::vector<fs::path> {
        if (file.empty()) return {};
        std::vector<fs::path> files{file};
        for (int age = 1; age <= kOldFiles; ++age) files.push_back(old_file(file, age));
        std::erase_if(files, [](const fs::path& one) {
            std::error_code ignored;
            return !fs::exists(one, ignored);
        });
        return files;
    });
}

std::string format_log_line(const QDateTime& time, LogLevel level, std::string_view tag,
                            std::string_view message, std::string_view error, std::string_view stack) {
    std::string line = fmt::format("{} [{}] {}: {}", time.toString(Qt::ISODateWithMs).toStdString(),
                                   label_of(level), tag.empty() ? "-" : tag, message);
    if (!error.empty()) line.append(" | error=").append(error);
    if (const auto where = first_line_with_text(stack); !where.empty()) line.append(" | at=").append(where);
    return on_one_line(line);
}

}  // namespace quillomar::app
