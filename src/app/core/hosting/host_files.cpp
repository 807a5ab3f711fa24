#include "app/core/hosting/host_files.h"

#include <QFile>
#include <QFileInfo>

#include "base/environment.h"
#include "base/files.h"

namespace quillomar::app {
namespace {

constexpr qint64 kMaxBytes = 262144;
constexpr qsizetype kMaxLines = 200;

std::filesystem::path state_folder() { return base::state_folder().value_or("./.quillomar"); }

}  // namespace

std::filesystem::path host_key_path() { return state_folder() / "host.key"; }
std::filesystem::path host_status_path() { return state_folder() / "host_status.json"; }
std::filesystem::path host_error_log_path() { return state_folder() / "logs/host.err.log"; }

std::optional<HostRuntimeStatus> read_host_runtime_status(const std::filesystem::path& path) {
    constexpr std::int64_t kSchema = 1;
    const auto text = base::read_text_file(path, kMaxBytes);
    if (!text) return std::nullopt;
    auto status = base::read_json<HostRuntimeStatus>(*text);
    if (!status || status->schema_version != kSchema) return std::nullopt;
    return *std::move(status);
}

QStringList read_helper_log_tail(const std::filesystem::path& path) {
    QFile file(QString::fromStdString(path.string()));
    if (!QFileInfo(file).isFile() || !file.open(QFile::ReadOnly)) return {};
    const qint64 start = std::max<qint64>(0, file.size() - kMaxBytes);
    if (!file.seek(start)) return {};
    QByteArray text = file.read(kMaxBytes);
    // Drop the rest of a line that starts before the part that was read.
    if (start > 0) text.remove(0, text.indexOf('\n') + 1);
    QStringList lines = QString::fromUtf8(text).split(u'\n');
    if (lines.back().isEmpty()) lines.removeLast();
    return lines.mid(std::max<qsizetype>(0, lines.size() - kMaxLines));
}

}  // namespace quillomar::app
