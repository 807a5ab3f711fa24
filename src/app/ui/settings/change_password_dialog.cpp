#include "app/ui/settings/change_password_dialog.h"

#include "app/core/common/common_texts.h"
#include "app/core/common/coroutine.h"
#include "app/ui/controls/dialog.h"
#include "app/ui/controls/layout.h"

namespace quillomar::app {
namespace {

constexpr Text kCurrent{u"Current password", u"当前密码", u"目前密碼"};
constexpr Text kNew{u"New password", u"新密码", u"新密碼"};
constexpr Text kSave{u"Save", u"保存", u"儲存"};
constexpr Text kChanged{u"Password changed", u"密码已更改", u"密碼已變更"};

}  // namespace

void ChangePasswordDialog::open(QWidget* context, App& app) {
    auto* const content = new ChangePasswordDialog(app);
    show_app_dialog(context, {.title = kTitleText,
                              .content = content,
                              .primary = {.label = kSave, .run = [content] { content->save(); }},
                              .secondary = DialogAction{.label = kCancel}});
}

ChangePasswordDialog::ChangePasswordDialog(App& app)
    : navigator_(app.navigator),
      change_(app.library, app.account),
      current_(new PasswordField("change-password-current")),
      new_(new PasswordField("change-password-new")),
      message_(new Label("change-password-error", {}, kSmall, &AppPalette::danger)) {
    current_->set_label(kCurrent);
    new_->set_label(kNew);
    setLayout(column({new Label(kCurrent, kSmall, &AppPalette::label_secondary), 4, current_, 12,
                      new Label(kNew, kSmall, &AppPalette::label_secondary), 4, new_, 12, message_}));
    set_password_tab_order({current_, new_});
    connect(&change_, &PasswordChange::changed, this, &ChangePasswordDialog::refresh);
    refresh();
}

QFuture<void> ChangePasswordDialog::save() {
    const bool done = co_await change_.save(current_->text(), new_->text());
    if (!done) co_return;
    navigator_.show_notice(kChanged);
    close_overlay(this);
}

void ChangePasswordDialog::refresh() {
    set_dialog_busy(this, change_.busy());
    message_->set_text(change_.message());
}

}  // namespace quillomar::app
