#pragma once

#include "app/core/app/app.h"
#include "app/core/sign_in/sign_in.h"
#include "app/ui/controls/label.h"
#include "app/ui/controls/mac_button.h"
#include "app/ui/controls/text_field.h"

namespace quillomar::app {

class QrCode;
class CopyableValueRow;

/// The panel in which people sign in. It shows one step at a time.
class LoginDialog : public QWidget {
    Q_OBJECT
 public:
    explicit LoginDialog(App& app);

 Q_SIGNALS:
    void closed();

 private:
    QWidget* password_step();
    QWidget* code_step();
    QWidget* passkey_setup_step();
    void refresh();
    void submit();

    App& app_;
    SignIn sign_in_;

    MacButton* const close_;
    MacTextField* const email_;
    MacTextField* const password_;
    MacTextField* const code_;
    Label* const signed_in_line_;
    QrCode* const qr_code_;
    CopyableValueRow* const secret_;
    CopyableValueRow* const otpauth_url_;
    QWidget* const totp_setup_;
    Label* const trust_;
    MacButton* const submit_;
    Label* const message_;

    std::vector<std::pair<std::vector<LoginStep>, QWidget*>> steps_;
    std::vector<MacButton*> other_buttons_;
    QWidget* const panel_;
    QWidget* const signing_out_;
};

}  // namespace quillomar::app
