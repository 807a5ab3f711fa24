#include "app/ui/files/file_panel.h"

#include <QPainter>

#include "app/core/common/common_texts.h"
#include "app/core/common/coroutine.h"
#include "app/core/session/remote_session.h"
#include "app/ui/controls/common_widgets.h"
#include "app/ui/controls/containers.h"
#include "app/ui/controls/copy_button.h"
#include "app/ui/controls/folder_dialog.h"
#include "app/ui/controls/icon_button.h"
#include "app/ui/controls/layout.h"
#include "app/ui/controls/spinner.h"
#include "app/ui/files/file_details_view.h"
#include "app/ui/files/pull_queue_view.h"
#include "app/ui/files/remote_folder_view.h"

namespace quillomar::app {
namespace {

constexpr Text kRemoteFiles{u"Remote files", u"远端文件", u"遠端檔案"};
constexpr Text kConnecting{u"Connecting…", u"连接中", u"連線中"};
constexpr Text kAllRights{u"Browsing and downloads allowed", u"浏览 ON · 拉取 ON", u"可瀏覽和下載"};
constexpr Text kBrowsingOnly{u"Browsing only, no downloads", u"浏览 ON · 拉取 OFF", u"僅可瀏覽，不可下載"};
constexpr Text kDownloadsOnly{u"Downloads only, no browsing", u"浏览 OFF · 拉取 ON", u"僅可下載，不可瀏覽"};
constexpr Text kNoRights{u"No access to files", u"浏览 OFF · 拉取 OFF", u"無法存取檔案"};
constexpr Text kSaveTo{u"Save to", u"保存到", u"儲存到"};
constexpr Text kWhereTo{u"Folder for files from %1", u"用于保存 %1 上文件的文件夹",
                        u"用於儲存 %1 上檔案的資料夾"};
constexpr Text kNotOpen{u"The connection for files is not open", u"文件通道未打开", u"檔案通道未開啟"};
constexpr Text kNotAllowed{u"The host does not allow browsing its files", u"远端未授权文件浏览",
                           u"遠端未授權瀏覽檔案"};
constexpr Text kHowToShare{
    u"To share the files in its home folder with this device, open a terminal on the remote computer and run this command. The session is then interrupted for a few seconds.",
    u"要与本机共享其主文件夹中的文件，请在远程电脑上打开终端并运行此命令。随后会话会中断几秒钟。",
    u"若要與本機共用其主資料夾中的檔案，請在遠端電腦上開啟終端機並執行此命令。隨後工作階段會中斷幾秒鐘。"};
constexpr Text kCommand{u"Command", u"命令", u"命令"};

Text access_text(const bridge::FileOpenInfo& info) {
    if (info.list_granted) return info.read_granted ? kAllRights : kBrowsingOnly;
    return info.read_granted ? kDownloadsOnly : kNoRights;
}

}  // namespace

FilePanel::FilePanel(Library& library, const RemoteSession& session, PullQueue& queue)
    : files_(library, session, queue),
      where_to_(kWhereTo, {session.label()}),
      status_(new Label("files-status", {}, kSmall, &AppPalette::label_secondary)),
      refresh_(new ActionChip("files-refresh", "arrow-clockwise", kRefresh)),
      save_to_(new ActionChip("files-save-to", "folder", kSaveTo)),
      error_(new AlertPill("files-error")),
      closed_(new AlertPill("files-closed")),
      share_command_(new CopyableValueRow("files-share-command", kCommand)),
      how_to_share_(make_widget(column({new Label(kHowToShare), 6, share_command_}))),
      opening_(new Spinner("files-opening")),
      body_(make_widget(
          row({stretched(new RemoteFolderView(files_), 3), 16, stretched(new FileDetailsView(files_), 2)}))) {
    setObjectName("file-panel");
    auto* const close = new IconButton("files-close", "x-lg", kClose);
    QHBoxLayout* const head = row({new IconView("folder2-open"), 8, new Label(kRemoteFiles, kStrong), 10,
                                   stretched(status_), 10, refresh_, 8, save_to_, 8, close});
    auto* const card = new Card(column({head, 10, error_, 10, centred(opening_), 10, closed_, 10,
                                        how_to_share_, 10, body_, 12, new PullQueueView(queue)}),
                                12);
    setLayout(column({card}, {8, 8, 8, 8}));
    connect(close, &IconButton::clicked, this, &FilePanel::close_pressed);
    connect(refresh_, &ActionChip::clicked, &files_, &RemoteFiles::reload);
    connect(save_to_, &ActionChip::clicked, this, &FilePanel::choose_destination);
    connect(&files_, &RemoteFiles::changed, this, &FilePanel::refresh);
    refresh();
}

void FilePanel::refresh() {
    const auto& info = files_.open_info();
    const bool can_browse = info && info->list_granted;
    status_->set_text(info ? access_text(*info) : kConnecting);
    refresh_->setEnabled(!files_.loading());
    error_->set_text(files_.error());
    error_->setVisible(!files_.error().empty());
    opening_->setVisible(files_.opening());
    closed_->set_text(info ? kNotAllowed : kNotOpen);
    closed_->setVisible(!files_.opening() && !can_browse);
    share_command_->set_value(files_.share_command());
    how_to_share_->setVisible(!files_.share_command().isEmpty());
    body_->setVisible(!files_.opening() && can_browse);
}

QFuture<void> FilePanel::choose_destination() {
    const QString start = QString::fromStdString(files_.destination().string());
    const QString folder = co_await select_directory(this, where_to_, start);
    if (!folder.isEmpty()) files_.set_destination(folder.toStdString());
}

void FilePanel::paintEvent(QPaintEvent*) { QPainter(this).fillRect(rect(), app_palette().window_background); }

}  // namespace quillomar::app
