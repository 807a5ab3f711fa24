#include "app/ui/session/problem_report.h"

#include <QDateTime>
#include <QUrl>
#include <QtConcurrent>

#include "app/core/common/app_logger.h"
#include "app/core/common/coroutine.h"
#include "app/core/common/open_external_url.h"
#include "app/ui/controls/folder_dialog.h"
#include "base/result.h"

namespace quillomar::app {
namespace {

constexpr Text kWhereTo{u"Folder for the problem report", u"用于保存问题报告的文件夹",
                        u"用於儲存問題報告的資料夾"};
constexpr Text kWritten{u"The problem report is in %1", u"问题报告已保存到 %1", u"問題報告已儲存到 %1"};
constexpr Text kNothingYet{u"Log file is not ready yet", u"日志文件尚未就绪", u"記錄檔尚未就緒"};
constexpr Text kNotWritten{u"The report could not be written to this folder.", u"无法将报告写入此文件夹。",
                           u"無法將報告寫入此資料夾。"};

Outcome<std::string> copy_files(const std::vector<std::filesystem::path>& files,
                                const std::filesystem::path& folder) {
    std::error_code error;
    for (const auto& file : files) {
        std::filesystem::copy_file(file, folder / file.filename(),
                                   std::filesystem::copy_options::overwrite_existing, error);
        if (error) return fail(file.filename().string() + ": " + error.message());
    }
    return {};
}

}  // namespace

std::optional<std::filesystem::path> capture_diagnostics_screenshot(QWidget* window) {
    const QString time = QDateTime::currentDateTime().toString("yyyy-MM-dd'T'HHmmss-zzz");
    const auto file = log_directory() / ("quillomar-screen-" + time.toStdString() + ".png");
    if (window->grab().save(QString::fromStdString(file.string()))) return file;
    log_warn("diagnostics", "screen capture failed: " + file.string() + " can't be written");
    return std::nullopt;
}

ProblemReport::ProblemReport(QWidget* view, Navigator& navigator)
    : QObject(view), view_(view), navigator_(navigator) {}

QFuture<void> ProblemReport::share_problem_report() {
    std::vector<std::filesystem::path> files = existing_log_files();
    if (const auto picture = capture_diagnostics_screenshot(view_->window()))
        files.insert(files.begin(), *picture);
    if (files.empty()) {
        navigator_.show_notice(kNothingYet);
        co_return;
    }
    const QString folder = co_await select_directory(view_, kWhereTo);
    if (folder.isEmpty()) co_return;
    const auto copying = QtConcurrent::run(copy_files, files, std::filesystem::path(folder.toStdString()));
    const auto copied = co_await copying;
    if (!copied) {
        navigator_.show_error(kNotWritten, QString::fromStdString(copied.error()));
        co_return;
    }
    navigator_.show_notice(LocalizedText(kWritten, {folder}));
    co_await open_external_url(QUrl::fromLocalFile(folder).toString());
}

}  // namespace quillomar::app
