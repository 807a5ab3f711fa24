#include "app/ui/files/file_panel.h"

#include <QPainter>

#include "app/core/common/coroutine.h"
#include "app/ui/controls/containers.h"
#include "app/ui/controls/folder_dialog.h"
#include "app/ui/controls/layout.h"
#include "app/ui/controls/small_parts.h"
#include "app/ui/controls/spinner.h"
#include "app/ui/files/file_details_view.h"
#include "app/ui/files/pull_queue_view.h"
#include "app/ui/files/remote_folder_view.h"

namespace quillomar::app {
namespace {

constexpr Text kRemoteFiles{u"远端文件"};
constexpr Text kConnecting{u"连接中"};
constexpr Text kRights{u"浏览 %1 · 拉取 %2"};
constexpr Text kRefresh{u"刷新"};
constexpr Text kSaveTo{u"保存到"};
constexpr Text kNotOpen{u"文件通道未打开"};
constexpr Text kNotAllowed{u"远端未授权文件浏览"};

Words rights(const bridge::FileOpenInfo& info) {
    const auto said = [](bool granted) { return granted ? u"ON"_qs : u"OFF"_qs; };
    return {kRights, {said(info.list_granted), said(info.read_granted)}};
}

}  // namespace

FilePanel::FilePanel(Library& library, const RemoteSession& session)
    : files_(library, session),
      status_(new Label("files-status", {}, kSmall, &AppPalette::label_secondary)),
      refresh_(new ActionChip("files-refresh", "arrow-clockwise", kRefresh)),
      save_to_(new ActionChip("files-save-to", "folder", kSaveTo)),
      error_(new AlertPill("files-error")),
      closed_(new AlertPill("files-closed")),
      opening_(new Spinner("files-opening")),
      body_(box(
          row({stretched(new RemoteFolderView(files_), 3), 16, stretched(new FileDetailsView(files_), 2)}))) {
    setObjectName("file-panel");
    QHBoxLayout* const head = row({new IconView("folder2-open"), 8, new Label(kRemoteFiles, kStrong), 10,
                                   stretched(status_), 10, refresh_, 8, save_to_});
    auto* const card = new Card(column({head, 10, error_, 10, centred(opening_), 10, closed_, 10, body_, 12,
                                        new PullQueueView(files_.queue)}),
                                12);
    setLayout(column({card}, {8, 8, 8, 8}));
    connect(refresh_, &ActionChip::clicked, &files_, &RemoteFiles::reload);
    connect(save_to_, &ActionChip::clicked, this, &FilePanel::choose_destination);
    connect(&files_, &RemoteFiles::changed, this, &FilePanel::refresh);
    refresh();
}

void FilePanel::refresh() {
    const auto& info = files_.open_info();
    const bool can_browse = info && info->list_granted;
    status_->say(info ? rights(*info) : kConnecting);
    refresh_->setEnabled(!files_.loading());
    error_->say(Words(files_.error_text()));
    error_->setVisible(!files_.error_text().isEmpty());
    opening_->setVisible(files_.opening());
    closed_->say(info ? kNotAllowed : kNotOpen);
    closed_->setVisible(!files_.opening() && !can_browse);
    body_->setVisible(!files_.opening() && can_browse);
}

QFuture<void> FilePanel::choose_destination() {
    const QString start = QString::fromStdString(files_.destination().string());
    const QString folder = co_await select_directory(this, start);
    if (!folder.isEmpty()) files_.set_destination(folder.toStdString());
}

void FilePanel::paintEvent(QPaintEvent*) { QPainter(this).fillRect(rect(), app_palette().window_background); }

}  // namespace quillomar::app
