#include "app/ui/home/update_dialog.h"

#include "app/core/common/open_external_url.h"
#include "app/core/home/update_offer.h"
#include "app/ui/controls/copy_button.h"
#include "app/ui/controls/dialog.h"
#include "app/ui/controls/label.h"
#include "app/ui/controls/layout.h"

namespace quillomar::app {
namespace {

constexpr Text kRequired{u"Update required", u"需要更新", u"需要更新"};
constexpr Text kAvailable{u"Update available", u"有可用更新", u"有可用的更新"};
constexpr Text kBackToSignIn{u"Back to sign-in", u"返回登录", u"返回登入"};
constexpr Text kNotNow{u"Not now", u"暂不更新", u"暫不更新"};
constexpr Text kLater{u"Later", u"稍后", u"稍後"};
constexpr Text kDownload{u"Download", u"下载", u"下載"};
constexpr Text kNoBrowser{u"Could not open your browser. Open this address manually:",
                          u"无法打开浏览器，请手动打开此地址：", u"無法開啟瀏覽器，請手動開啟此網址："};

/// The dialog's result if the app has closed it because it is no longer needed. It is false if the user has
/// dismissed the dialog.
constexpr bool kSettled = true;

}  // namespace

UpdateDialog::UpdateDialog(QWidget* window, App& app) : QObject(window), window_(window), app_(app) {
    connect(&app.account.required_update, &RequiredUpdate::changed, this, &UpdateDialog::refresh);
    refresh();
}

void UpdateDialog::refresh() {
    const auto& prompt = app_.account.required_update.prompt();
    if (prompt && !content_) {
        open(*prompt);
    } else if (!prompt && content_) {
        close_overlay(std::exchange(content_, nullptr), kSettled);
    }
}

void UpdateDialog::open(const RequiredUpdate::Prompt& prompt) {
    const UpdateLinkChoice link = choose_update_download_link(prompt.result);
    auto* const hint = new Label("update-hint", official_website_hint());
    hint->setHidden(link.verified);
    auto* const address = new CopyableValueRow("update-address", kNoBrowser, link.url);
    QWidget* const no_browser = make_widget(column({new Label(kNoBrowser), 6, address}));
    no_browser->hide();
    content_ = new QWidget;
    content_->setLayout(
        column({new Label("update-message", update_message(prompt)), 12, hint, 12, no_browser}));

    RequiredUpdate& update = app_.account.required_update;
    const auto download = [this, &update, link, no_browser, required = prompt.required] {
        open_external_url(link.url).then(content_.get(), [=, &update](bool opened) {
            no_browser->setHidden(opened);
            if (opened && !required) update.close();
        });
    };
    DialogAction dismiss{.label = prompt.required ? kNotNow : kLater};
    if (prompt.back_to_sign_in)
        dismiss = {.label = kBackToSignIn, .run = [this] { app_.account_dialogs.sign_out_here(); }};

    AppDialog dialog{.title = prompt.required ? kRequired : kAvailable,
                     .content = content_,
                     .primary = {.label = kDownload, .run = download},
                     .secondary = dismiss,
                     .dismissible = !prompt.required};
    show_app_dialog(window_, std::move(dialog)).then(this, [&update](const QVariant& settled) {
        if (!settled.toBool()) update.close();
    });
}

}  // namespace quillomar::app
