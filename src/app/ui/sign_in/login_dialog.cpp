#include "app/ui/sign_in/login_dialog.h"

#include <algorithm>

#include "app/core/common/common_texts.h"
#include "app/ui/controls/containers.h"
#include "app/ui/controls/layout.h"
#include "app/ui/controls/scroll_page.h"
#include "app/ui/controls/spinner.h"
#include "app/ui/sign_in/qr_code.h"
#include "app/ui/sign_in/recovery_codes_step.h"
#include "app/ui/sign_in/value_block.h"

namespace quillomar::app {
namespace {

constexpr int kWidth = 420;

constexpr Text kTitleText{u"Sign in", u"登录账号", u"登入帳號"};
constexpr Text kEmail{u"Email", u"邮箱", u"電子郵件"};
constexpr Text kPassword{u"Password", u"密码", u"密碼"};
constexpr Text kCode{u"6-digit verification code", u"6 位动态验证码", u"6 位數驗證碼"};
constexpr Text kTrust{u"This device stays trusted for 30 days.", u"此设备在 30 天内保持受信任。",
                      u"此裝置在 30 天內維持受信任。"};
constexpr Text kSignIn{u"Sign in to Quillomar", u"登录 Quillomar", u"登入 Quillomar"};
constexpr Text kVerify{u"Verify & sign in", u"验证并登录", u"驗證並登入"};
constexpr Text kActivate{u"Activate & sign in", u"激活并登录", u"啟用並登入"};
constexpr Text kSignedInAs{u"Password accepted for %1", u"已验证账号 %1", u"已接受 %1 的密碼"};
constexpr Text kByPasskey{u"Verified with a passkey", u"已通过通行密钥验证", u"已透過通行密鑰驗證"};
constexpr Text kBindFirst{
    u"The first sign-in requires an authenticator app. Scan the code with it, then enter the 6-digit code that it shows. If you can't scan, type the key into the app.",
    u"首次登录需要绑定验证器。请用验证器 App 扫描二维码，然后输入其显示的 6 位验证码。无法扫描时，请在 App 中手动输入密钥。",
    u"首次登入需要綁定驗證器。請用驗證器 App 掃描 QR 碼，然後輸入其顯示的 6 位數驗證碼。無法掃描時，請在 App 中手動輸入金鑰。"};
constexpr Text kSecret{u"Authenticator key", u"TOTP 密钥", u"驗證器金鑰"};
constexpr Text kOtpauthUrl{u"otpauth URL", u"otpauth URL", u"otpauth 網址"};
constexpr Text kPasskeyRequired{u"Passkey enrolment required", u"需要注册通行密钥", u"需要註冊通行密鑰"};
constexpr Text kPasskeyRequiredText{
    u"Your verification code was accepted, but this account has no passkey yet. Platform policy requires enrolling one before sign-in can finish. Once it is enrolled, password sign-in is turned off and you will sign in with your passkey plus a verification code.",
    u"验证码已通过，但此账号尚无通行密钥。按照平台策略，需先注册通行密钥才能完成登录。注册后将停用密码登录，届时请使用通行密钥加验证码登录。",
    u"驗證碼已通過，但此帳號尚無通行密鑰。依平台政策，需先註冊通行密鑰才能完成登入。註冊後將停用密碼登入，屆時請使用通行密鑰加驗證碼登入。"};
constexpr Text kEnrolOnPortal{
    u"Enrol on the Quillomar portal: the button below opens it in your browser, where you sign in with your password and verification code and create the passkey. Come back here afterwards and sign in with it.",
    u"请在 Quillomar 门户注册：点击下方按钮在浏览器中打开门户，用密码和动态验证码登录并创建通行密钥，然后回到这里用它登录。",
    u"請在 Quillomar 入口網站註冊：點選下方按鈕在瀏覽器中開啟入口網站，用密碼和驗證碼登入並建立通行密鑰，然後回到這裡用它登入。"};
constexpr Text kOpenPortal{u"Open the portal to enrol", u"打开门户完成注册", u"開啟入口網站完成註冊"};
constexpr Text kPasskeyInBrowser{u"Sign in with passkey (browser)", u"使用通行密钥登录（浏览器）",
                                 u"使用通行密鑰登入（瀏覽器）"};
constexpr Text kPasskey{u"Sign in with passkey", u"使用通行密钥登录", u"使用通行密鑰登入"};
constexpr Text kCreatePasskey{u"Create a passkey", u"创建通行密钥", u"建立通行密鑰"};

}  // namespace

LoginDialog::LoginDialog(App& app, PasskeySignInMode mode)
    : app_(app),
      mode_(mode),
      sign_in_(app.library, app.account, app.navigator),
      recovery_codes_(sign_in_, app.account),
      browser_(sign_in_, app.library, app.account),
      platform_passkeys_(sign_in_, recovery_codes_, app.account),
      close_(new MacButton("login-close-button", kClose, MacButtonVariant::Plain, MacButtonSize::Small)),
      email_(new MacTextField("email-field")),
      password_(new PasswordField("password-field")),
      code_(new MacTextField("mfa-code-field", {}, kMono)),
      signed_in_line_(new Label("login-signed-in-line", {}, kBody, &AppPalette::label_secondary)),
      qr_code_(new QrCode("login-totp-qr-code")),
      secret_(new ValueBlock("login-totp-secret", kSecret, app.navigator)),
      otpauth_url_(new ValueBlock("login-otpauth-url", kOtpauthUrl, app.navigator)),
      totp_setup_(make_widget(column({new Label(kBindFirst, kSmall, &AppPalette::label_secondary), 12,
                                      centred(qr_code_), 12, secret_, 8, otpauth_url_}))),
      trust_(new Label(kTrust, kSmall, &AppPalette::label_secondary)),
      submit_(
          new MacButton("login-submit-button", kSignIn, MacButtonVariant::Accent, MacButtonSize::Prominent)),
      passkey_(passkey_button()),
      message_(new Label("login-error", {}, kSmall)),
      panel_(new QWidget),
      signing_out_(new QWidget) {
    email_->set_label(kEmail);
    email_->setText(QString::fromStdString(app.account.expired_email()));
    password_->set_label(kPassword);
    code_->set_label(kCode);
    accept_only_six_digits(code_);
    steps_ = {{{LoginStep::Password}, password_step()},
              {{LoginStep::Pending2Fa, LoginStep::Unbound}, code_step()},
              {{LoginStep::PasskeySetupRequired}, passkey_setup_step()},
              {{LoginStep::Password, LoginStep::Pending2Fa, LoginStep::Unbound},
               make_widget(column({trust_, 16, row({stretched(submit_)})}))},
              // Users who have created a passkey in the browser can then sign in with it.
              {{LoginStep::Password, LoginStep::PasskeySetupRequired},
               make_widget(column({8, row({stretched(passkey_)})}))},
              {{LoginStep::RecoveryCodes}, new RecoveryCodesStep(recovery_codes_, sign_in_, app.navigator)}};
    auto* const body = column({row({new Label(kTitleText, kHeading), kStretch, close_}), 16});
    for (const auto& [steps, widget] : steps_) add(*body, {widget});
    add(*body, {12, message_});
    panel_->setLayout(column({new Card(body, 24)}));
    auto* const signing_out = new Label("login-sheet-signing-out", kSigningOut);
    signing_out->setAlignment(Qt::AlignHCenter);
    signing_out_->setLayout(column({new Card(column({centred(new Spinner), 12, signing_out}), 24)}));
    setLayout(column({panel_, signing_out_, kStretch}));
    setMaximumWidth(kWidth);

    connect(close_, &MacButton::clicked, this, &LoginDialog::closed);
    connect(submit_, &MacButton::clicked, this, &LoginDialog::submit);
    connect(email_, &QLineEdit::returnPressed, password_, qOverload<>(&QWidget::setFocus));
    connect(password_, &QLineEdit::returnPressed, this, &LoginDialog::submit);
    connect(code_, &QLineEdit::returnPressed, this, &LoginDialog::submit);
    connect(&sign_in_, &SignIn::clear_code_requested, code_, &QLineEdit::clear);
    connect(&sign_in_, &SignIn::changed, this, &LoginDialog::refresh);
    connect(&app.account, &AccountSessionManager::changed, this, &LoginDialog::refresh);
    refresh();
}

QWidget* LoginDialog::password_step() {
    return make_widget(
        column({new Label(kEmail, kSmall, &AppPalette::label_secondary), 4, email_, 12,
                new Label(kPassword, kSmall, &AppPalette::label_secondary), 4, password_, 12}));
}

QWidget* LoginDialog::code_step() {
    return make_widget(column({signed_in_line_, 12, totp_setup_, 12,
                               new Label(kCode, kSmall, &AppPalette::label_secondary), 4, code_, 12}));
}

QWidget* LoginDialog::passkey_setup_step() {
    const bool in_browser = mode_ == PasskeySignInMode::DesktopBrowserRelay;
    auto* const continue_button = new MacButton(
        in_browser ? "login-passkey-setup-browser-button" : "login-passkey-setup-button",
        in_browser ? kOpenPortal : kCreatePasskey, MacButtonVariant::Accent, MacButtonSize::Prominent);
    if (in_browser) {
        connect(continue_button, &MacButton::clicked, &sign_in_, &SignIn::open_portal_to_enrol);
    } else {
        connect(continue_button, &MacButton::clicked, &platform_passkeys_, &PlatformPasskeys::enrol_passkey);
    }
    other_buttons_.push_back(continue_button);
    return make_widget(column({new Label("login-passkey-setup-title", kPasskeyRequired, kTitle), 8,
                               new Label(kPasskeyRequiredText), 8,
                               new Label(in_browser ? LocalizedText(kEnrolOnPortal) : LocalizedText()), 16,
                               row({stretched(continue_button)})}));
}

MacButton* LoginDialog::passkey_button() {
    const bool in_browser = mode_ == PasskeySignInMode::DesktopBrowserRelay;
    auto* const button =
        new MacButton(in_browser ? "login-passkey-browser-button" : "login-passkey-native-button",
                      in_browser ? kPasskeyInBrowser : kPasskey, MacButtonVariant::Secondary,
                      MacButtonSize::Prominent, "key");
    if (in_browser) {
        connect(button, &MacButton::clicked, &browser_, &BrowserSignIn::sign_in_with_browser_passkey);
    } else {
        connect(button, &MacButton::clicked, &platform_passkeys_,
                &PlatformPasskeys::sign_in_with_native_passkey);
    }
    return button;
}

void LoginDialog::submit() {
    if (sign_in_.step() == LoginStep::Password) {
        sign_in_.sign_in_with_totp(email_->text(), password_->text());
    } else {
        sign_in_.finish_totp_sign_in(code_->text());
    }
}

void LoginDialog::show_step(LoginStep step) {
    shown_ = step;
    for (const auto& [shown_in, widget] : steps_)
        widget->setVisible(std::ranges::find(shown_in, step) != shown_in.end());
    focus_first_field();
}

void LoginDialog::focus_first_field() {
    if (shown_ == LoginStep::Password) (email_->text().isEmpty() ? email_ : password_)->setFocus();
    if (shown_ == LoginStep::Pending2Fa || shown_ == LoginStep::Unbound) code_->setFocus();
}

void LoginDialog::show_message() {
    const QString before = message_->text();
    message_->set_text(sign_in_.message());
    message_->set_colour(sign_in_.message_is_guidance() ? &AppPalette::label_secondary : &AppPalette::danger);
    if (!message_->text().isEmpty() && message_->text() != before) ensure_visible(message_);
}

void LoginDialog::showEvent(QShowEvent*) { focus_first_field(); }

void LoginDialog::refresh() {
    const LoginStep step = sign_in_.step();
    if (shown_ != step) show_step(step);
    const QString email = email_->text().trimmed();
    signed_in_line_->set_text(email.isEmpty() ? LocalizedText(kByPasskey)
                                              : LocalizedText(kSignedInAs, {email}));
    const auto& setup = sign_in_.totp_setup();
    totp_setup_->setVisible(setup.has_value());
    if (setup) {
        const QString url = QString::fromStdString(setup->otpauth_url);
        qr_code_->set_text(url);
        secret_->set_value(QString::fromStdString(setup->secret));
        otpauth_url_->set_value(url);
    }

    submit_->set_text(step == LoginStep::Unbound      ? kActivate
                      : step == LoginStep::Pending2Fa ? kVerify
                                                      : kSignIn);
    const bool answered = submit_->busy() && !sign_in_.busy();
    submit_->set_busy(sign_in_.busy());
    passkey_->set_ready(!sign_in_.busy());
    if (mode_ == PasskeySignInMode::PlatformNative && sign_in_.password_sign_in_disabled())
        passkey_->set_variant(MacButtonVariant::Accent);
    close_->set_ready(!sign_in_.busy() && can_be_left());
    for (MacButton* const button : other_buttons_) button->set_ready(!sign_in_.busy());
    show_message();
    if (answered && !sign_in_.message().empty())  // the next input replaces the rejected one
        (step == LoginStep::Password ? password_ : code_)->selectAll();

    const bool signing_out = app_.account.signing_out();
    const bool reappears = !signing_out && panel_->isHidden();
    panel_->setVisible(!signing_out);
    signing_out_->setVisible(signing_out);
    if (reappears) focus_first_field();
    Q_EMIT changed();
}

}  // namespace quillomar::app
