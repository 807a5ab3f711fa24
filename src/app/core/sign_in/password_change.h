#pragma once

#include <QFuture>
#include <QObject>

#include "app/core/common/words.h"

namespace quillomar::app {

class AccountSessionManager;
class Library;

/// Gives the signed-in person's account another password, in as many attempts as it takes. It lives as long
/// as the dialog that asks for them.
class PasswordChange : public QObject {
    Q_OBJECT
 public:
    PasswordChange(Library& library, AccountSessionManager& account) : library_(library), account_(account) {}

    bool busy() const { return busy_; }
    /// Why the last attempt has failed.
    const Words& message() const { return message_; }

    /// The passwords go as they were typed. True when the account has its new password.
    QFuture<bool> save(QString current_password, QString new_password);

 Q_SIGNALS:
    void changed();

 private:
    Library& library_;
    AccountSessionManager& account_;
    bool busy_ = false;
    Words message_;
};

}  // namespace quillomar::app
