#include "app/ui/hosting/permanent_password_dialog.h"

#include "app/core/common/common_texts.h"
#include "app/ui/controls/dialog.h"
#include "app/ui/controls/layout.h"

namespace quillomar::app {
namespace {

constexpr Text kTitleText{u"Set permanent password", u"设置永久密码", u"設定永久密碼"};
constexpr Text kWhat{
    u"Controllers without an account use this password to connect (unattended). It is stored only as an argon2 hash on this device and never uploaded.",
    u"没有账号的控制端使用此密码连接（无人值守）。密码仅以 argon2 哈希形式保存在本机，绝不上传。",
    u"沒有帳號的控制端使用此密碼連線（無人值守）。密碼僅以 argon2 雜湊形式儲存在本機，絕不上傳。"};
constexpr Text kPassword{u"Password (at least 8 characters)", u"密码（至少 8 个字符）",
                         u"密碼（至少 8 個字元）"};
constexpr Text kAgain{u"Re-enter password", u"再次输入密码", u"再次輸入密碼"};
constexpr Text kOk{u"OK", u"确定", u"確定"};
constexpr Text kTooShort{u"Password must be at least 8 characters", u"密码至少需要 8 个字符",
                         u"密碼至少需要 8 個字元"};
constexpr Text kDifferent{u"Passwords do not match", u"两次输入的密码不一致", u"兩次輸入的密碼不一致"};

constexpr qsizetype kMinLength = 8;

}  // namespace

QFuture<std::optional<QString>> PermanentPasswordDialog::open(QWidget* context) {
    auto* const content = new PermanentPasswordDialog;
    return show_app_dialog(context, {.title = kTitleText,
                                     .content = content,
                                     .primary = {.label = kOk, .run = [content] { content->submit(); }},
                                     .secondary = DialogAction{.label = kCancel}})
        .then([](const QVariant& password) {
            return password.typeId() == QMetaType::QString ? std::optional(password.toString())
                                                           : std::nullopt;
        });
}

PermanentPasswordDialog::PermanentPasswordDialog()
    : password_(new PasswordField("host-password")), again_(new PasswordField("host-password-again")) {
    password_->set_label(kPassword);
    again_->set_label(kAgain);
    setFocusProxy(password_);
    setLayout(
        column({new Label(kWhat, kBody, &AppPalette::label_secondary), 16,
                new Label(kPassword, kSmall, &AppPalette::label_secondary), 4, new FormFieldFrame(password_),
                12, new Label(kAgain, kSmall, &AppPalette::label_secondary), 4, again_}));
    set_password_tab_order({password_, again_});
}

void PermanentPasswordDialog::submit() {
    if (password_->text().size() < kMinLength) return password_->set_error(kTooShort);
    if (password_->text() != again_->text()) return password_->set_error(kDifferent);
    close_overlay(this, password_->text());
}

}  // namespace quillomar::app
