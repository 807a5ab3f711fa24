#pragma once

#include <QObject>
#include <chrono>
#include <expected>

#include "app/core/sign_in/sign_in.h"

namespace quillomar::app {

struct BrowserSignInError {
    std::string detail;  ///< for the log
    LocalizedText text;
};

/// Signs in through the account's portal. The browser asks for the passkey and the code there, and returns to
/// the app with a code that the app exchanges for a session.
class BrowserSignIn : public QObject {
    Q_OBJECT
 public:
    BrowserSignIn(SignIn& sign_in, Library& library, AccountSessionManager& account)
        : sign_in_(sign_in), library_(library), account_(account) {}

    QFuture<void> sign_in_with_browser_passkey();

    /// Time limit for the user to complete the sign-in in the browser.
    std::chrono::milliseconds callback_timeout = std::chrono::seconds(180);

 private:
    using Session = std::expected<bridge::AccountSession, BrowserSignInError>;

    QFuture<Session> start_browser_sign_in();
    QFuture<Session> exchange_desktop_code(std::string code, std::string verifier);

    SignIn& sign_in_;
    Library& library_;
    AccountSessionManager& account_;
};

}  // namespace quillomar::app
