#pragma once

#include "app/core/app/app.h"
#include "app/core/sign_in/password_change.h"
#include "app/ui/controls/label.h"
#include "app/ui/controls/text_field.h"

namespace quillomar::app {

/// The content of the dialog in which the signed-in user changes the account's password. It stays open until
/// that has succeeded or the user cancels.
class ChangePasswordDialog : public QWidget {
    Q_OBJECT
 public:
    static constexpr Text kTitleText{u"Change Password", u"改密码", u"變更密碼"};

    static void open(QWidget* context, App& app);

 private:
    explicit ChangePasswordDialog(App& app);
    QFuture<void> save();
    void refresh();

    Navigator& navigator_;
    PasswordChange change_;
    PasswordField* const current_;
    PasswordField* const new_;
    Label* const message_;
};

}  // namespace quillomar::app
