#include "app/ui/hosting/add_this_computer_dialog.h"

#include <QPointer>

#include "app/core/common/coroutine.h"
#include "app/core/common/six_digits.h"
#include "app/core/hosting/host_texts.h"
#include "app/ui/controls/dialog.h"
#include "app/ui/controls/layout.h"
#include "app/ui/controls/mac_button.h"

namespace quillomar::app {
namespace {

constexpr Text kTitleText{u"Verify to add this computer", u"验证以添加本机", u"驗證以新增本機"};
constexpr Text kWhy{
    u"This computer has a new host identity (a new computer, a reinstall, or its key was regenerated). Adding it lets the controllers authorized on your account connect to it, so it needs the 6-digit code from your authenticator app.",
    u"本机有新的被控身份（新电脑、重装系统或重新生成了密钥）。添加后，你账号中已授权的控制端即可连接本机，因此需要验证器 App 中的 6 位验证码。",
    u"本機有新的被控身分（新電腦、重新安裝系統或重新產生了金鑰）。新增後，你帳號中已授權的控制端即可連線至本機，因此需要驗證器 App 中的 6 位數驗證碼。"};
constexpr Text kCode{u"6-digit code", u"6 位验证码", u"6 位數驗證碼"};
constexpr Text kNotNow{u"Not now", u"暂不", u"暫時不要"};
constexpr Text kAdd{u"Verify and add", u"验证并添加", u"驗證並新增"};

}  // namespace

QFuture<bool> AddThisComputerDialog::open(QWidget* context, Registration& registration) {
    static QPointer<AddThisComputerDialog> shown;
    if (shown) return QtFuture::makeReadyFuture(false);
    AddThisComputerDialog* const content = shown = new AddThisComputerDialog(registration);
    return show_app_dialog(context, {.title = kTitleText,
                                     .content = content,
                                     .primary = {.label = kAdd, .run = [content] { content->submit(); }},
                                     .secondary = DialogAction{.label = kNotNow},
                                     .dismissible = false})
        .then([](const QVariant& added) { return added.toBool(); });
}

AddThisComputerDialog::AddThisComputerDialog(Registration& registration)
    : registration_(registration), code_(new MacTextField("host-registration-totp", {}, kMono)) {
    code_->set_label(kCode);
    accept_only_six_digits(code_);
    setFocusProxy(code_);
    setLayout(column({new Label(kWhy, kBody, &AppPalette::label_secondary), 16,
                      new Label(kCode, kSmall, &AppPalette::label_secondary), 4, new FormFieldFrame(code_)}));
}

QFuture<void> AddThisComputerDialog::submit() {
    const QString code = code_->text();
    if (busy_) co_return;
    if (!is_six_digits(code)) {
        code_->set_error(kEnterSixDigits);
        co_return;
    }
    code_->clear();
    code_->set_error({});
    set_busy(true);
    const auto registered = co_await registration_.register_host_with_code(code);
    set_busy(false);
    if (registered) {
        close_overlay(this, true);
    } else {
        code_->set_error(host_registration_error_text(registered.error()));
        code_->setFocus();
    }
}

void AddThisComputerDialog::set_busy(bool busy) {
    busy_ = busy;
    set_dialog_busy(this, busy);
    if (auto* const not_now = window()->findChild<MacButton*>("dialog-secondary")) not_now->set_ready(!busy);
}

}  // namespace quillomar::app
