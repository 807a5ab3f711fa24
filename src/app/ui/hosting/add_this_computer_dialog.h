#pragma once

#include "app/core/account/registration.h"
#include "app/ui/controls/text_field.h"

namespace quillomar::app {

/// The content of the dialog in which the user adds this computer to the account's hosts, by entering a code
/// from their authenticator. It stays open until that has succeeded or the user cancels.
class AddThisComputerDialog : public QWidget {
    Q_OBJECT
 public:
    /// Opens the dialog, unless it is already open. Returns true if the computer has been added.
    static QFuture<bool> open(QWidget* context, Registration& registration);

 private:
    explicit AddThisComputerDialog(Registration& registration);
    QFuture<void> submit();
    void set_busy(bool busy);

    Registration& registration_;
    MacTextField* const code_;
    bool busy_ = false;
};

}  // namespace quillomar::app
