#pragma once

#include "app/core/account/registration.h"
#include "app/ui/controls/text_field.h"

namespace quillomar::app {

/// What the dialog holds in which a person makes this computer one of the account's hosts by the code of
/// their authenticator. It stays open until that is done or given up.
class AddThisComputerDialog : public QWidget {
    Q_OBJECT
 public:
    /// The future has true when the computer was added. There is one such dialog at a time.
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
