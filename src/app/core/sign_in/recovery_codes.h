#pragma once

#include <QObject>
#include <QStringList>

#include "app/core/sign_in/sign_in.h"

namespace quillomar::app {

struct PasskeyError;

extern const Text kRecoveryCodesShownOnce;

/// The step of a sign-in that shows the recovery codes of a new passkey. They are shown until the user has
/// confirmed them by entering one. If the user leaves before that, the next sign-in shows them again.
class RecoveryCodes : public QObject {
    Q_OBJECT
 public:
    /// Restores codes that an earlier sign-in has left unconfirmed.
    RecoveryCodes(SignIn& sign_in, AccountSessionManager& account);

    const QStringList& codes() const { return codes_; }
    /// Returns true if it is too late to confirm the codes here. The user has to save them and sign in again.
    bool rescue_only() const { return rescue_only_; }
    /// Returns true if the codes have been on this computer for over a week.
    bool stale() const { return stale_; }
    /// Returns the reason why the codes couldn't be stored on this computer.
    const QString& not_stored() const { return not_stored_; }
    /// Returns the path of the file with the codes if it couldn't be deleted. The sign-in continues after
    /// delete_copy() or continue_anyway().
    const QString& cleanup_failed() const { return cleanup_failed_; }

    /// Without a token, the codes can't be confirmed.
    void store_and_show_codes(const std::optional<std::string>& ack_token,
                              const std::vector<std::string>& codes);

    /// Confirms the codes with one of them, and signs in.
    QFuture<void> acknowledge_recovery_codes(QString code);
    /// Returns to the password step. The next sign-in shows the codes again.
    void finish_later();
    /// Deletes the stored codes. Then finishes the sign-in if the codes have been confirmed; otherwise,
    /// returns to the password step.
    QFuture<void> delete_copy();
    /// Like delete_copy(), but keeps the stored codes.
    QFuture<void> continue_anyway();

 Q_SIGNALS:
    void changed();
    /// Emitted when the entered code is no longer needed or was wrong, so that its field can be cleared.
    void clear_code_requested();

 private:
    void show_pending_enrolment();
    void set_codes(const std::vector<std::string>& codes);
    void show_ack_error(const PasskeyError& error);
    QFuture<void> delete_copy_and_continue();
    QFuture<void> continue_sign_in();

    SignIn& sign_in_;
    AccountSessionManager& account_;

    QStringList codes_;
    std::optional<std::string> ack_token_;
    bool rescue_only_ = false;
    bool stale_ = false;
    QString not_stored_;
    QString cleanup_failed_;
    // The session to install once the stored codes have been dealt with.
    std::optional<bridge::AccountSession> pending_session_;
};

}  // namespace quillomar::app
