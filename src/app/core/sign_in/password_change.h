#pragma once

#include <QFuture>
#include <QObject>

#include "app/core/common/localized_text.h"

namespace quillomar::app {

class AccountSessionManager;
class Library;

/// Changes the password of the signed-in user's account. Lives as long as the dialog, which may need several
/// attempts.
class PasswordChange : public QObject {
    Q_OBJECT
 public:
    PasswordChange(Library& library, AccountSessionManager& account) : library_(library), account_(account) {}

    bool busy() const { return busy_; }
    /// Returns why the last attempt has failed.
    const LocalizedText& message() const { return message_; }

    /// The passwords are used exactly as typed. Returns true if the password was changed.
    QFuture<bool> save(QString current_password, QString new_password);

 Q_SIGNALS:
    void changed();

 private:
    Library& library_;
    AccountSessionManager& account_;
    bool busy_ = false;
    LocalizedText message_;
};

}  // namespace quillomar::app
