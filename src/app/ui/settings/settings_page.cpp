#include "app/ui/settings/settings_page.h"

#include <QUrl>

#include "app/core/account/user_profile.h"
#include "app/core/common/app_logger.h"
#include "app/core/common/common_texts.h"
#include "app/core/common/open_external_url.h"
#include "app/core/common/system_clipboard.h"
#include "app/ui/controls/bars.h"
#include "app/ui/controls/containers.h"
#include "app/ui/controls/scroll_page.h"
#include "app/ui/settings/account_card.h"
#include "app/ui/settings/change_password_dialog.h"
#include "app/ui/settings/relay_node_page.h"
#include "app/ui/settings/settings_row.h"
#include "app/ui/settings/sub_accounts_page.h"
#include "app/ui/settings/video_codec_page.h"

namespace quillomar::app {
namespace {

constexpr Text kUpdatePassword{u"Update the current account password", u"更新当前账号的密码",
                               u"更新目前帳號的密碼"};
constexpr Text kOpenLogFolder{u"Open Log Folder", u"打开日志文件夹", u"開啟記錄檔資料夾"};
constexpr Text kLocalLogs{u"Local diagnostic logs for troubleshooting", u"用于排查问题的本地诊断日志",
                          u"用於疑難排解的本機診斷記錄"};
constexpr Text kPathCopied{u"Log path copied to clipboard", u"日志路径已复制到剪贴板",
                           u"記錄檔路徑已複製到剪貼簿"};
constexpr Text kNoLog{u"Log file is not ready yet", u"日志文件尚未就绪", u"記錄檔尚未就緒"};
constexpr Text kAbout{u"About", u"关于", u"關於"};
constexpr Text kVersion{u"Quillomar v%1"};

constexpr int kMaxWidth = 620;

}  // namespace

SettingsPage::SettingsPage(App& app) : app_(app) {
    using RowAction = SettingsRow::RowAction;
    const QString log = QString::fromStdString(log_file_path().string());
    auto* const bar = new TopBar("settings", kSettings);
    auto* const log_folder =
        new SettingsRow("settings-open-log-folder", "folder", kOpenLogFolder,
                        log.isEmpty() ? LocalizedText(kLocalLogs) : LocalizedText(log), RowAction::Press);
    auto* const about = new SettingsRow("settings-about", "info-circle", kAbout,
                                        LocalizedText(kVersion, {app.start.app_version()}));

    const auto card = [](QWidget* row) { return new Card(column({row}), 0); };
    QVBoxLayout* const sections = column({new AccountCard(app.account), 12});
    if (app.account.session()) {
        auto* const password =
            new SettingsRow("settings-change-password", "lock", ChangePasswordDialog::kTitleText,
                            kUpdatePassword, RowAction::Press);
        connect(password, &SettingsRow::clicked, this, [this] { ChangePasswordDialog::open(this, app_); });
        add(*sections, {card(password), 12});
    }
    add(*sections, {card(log_folder)});
    if (is_account_admin(app.account.profile())) add(*sections, {12, new SubAccountsPage(app.sub_accounts)});
    add(*sections,
        {12, card(about), 12, new VideoCodecPage(app), 12, new RelayNodePage(app.relay_nodes), kStretch});
    setLayout(column({bar, stretched(new ScrollPage(sections, kMaxWidth))}));

    connect(bar, &TopBar::back, this, [this] { app_.navigator.leave(Page::Settings); });
    connect(log_folder, &SettingsRow::clicked, this, &SettingsPage::open_log_folder);
}

void SettingsPage::open_log_folder() {
    const std::filesystem::path log = log_file_path();
    if (log.empty()) return app_.navigator.show_notice(kNoLog);
    copy_text(QString::fromStdString(log.string()));
    open_external_url(
        QUrl::fromLocalFile(QString::fromStdString(log.parent_path().string())).toString(QUrl::FullyEncoded));
    app_.navigator.show_notice(kPathCopied);
}

}  // namespace quillomar::app
