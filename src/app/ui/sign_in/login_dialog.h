#pragma once

#include "app/core/app/app.h"
#include "app/core/sign_in/browser_sign_in.h"
#include "app/core/sign_in/platform_passkeys.h"
#include "app/ui/controls/label.h"
#include "app/ui/controls/mac_button.h"
#include "app/ui/controls/text_field.h"

namespace quillomar::app {

class QrCode;
class ValueBlock;

/// The panel for signing in. It shows one step at a time.
class LoginDialog : public QWidget {
    Q_OBJECT
 public:
    explicit LoginDialog(App& app, PasskeySignInMode mode = kPasskeySignInMode);

    /// Returns false while the recovery codes are shown, because they can't be shown again.
    bool can_be_left() const { return sign_in_.step() != LoginStep::RecoveryCodes; }

 Q_SIGNALS:
    void closed();
    void changed();

 protected:
    void showEvent(QShowEvent* event) override;

 private:
    QWidget* password_step();
    QWidget* code_step();
    QWidget* passkey_setup_step();
    MacButton* passkey_button();
    void show_step(LoginStep step);
    void focus_first_field();
    void show_message();
    void refresh();
    void submit();

    App& app_;
    const PasskeySignInMode mode_;
    SignIn sign_in_;
    RecoveryCodes recovery_codes_;
    BrowserSignIn browser_;
    PlatformPasskeys platform_passkeys_;

    MacButton* const close_;
    MacTextField* const email_;
    MacTextField* const password_;
    MacTextField* const code_;
    Label* const signed_in_line_;
    QrCode* const qr_code_;
    ValueBlock* const secret_;
    ValueBlock* const otpauth_url_;
    QWidget* const totp_setup_;
    Label* const trust_;
    MacButton* const submit_;
    MacButton* const passkey_;
    Label* const message_;

    std::vector<std::pair<std::vector<LoginStep>, QWidget*>> steps_;
    std::optional<LoginStep> shown_;
    std::vector<MacButton*> other_buttons_;
    QWidget* const panel_;
    QWidget* const signing_out_;
};

}  // namespace quillomar::app
