#pragma once

#include <optional>

#include "app/ui/controls/text_field.h"

namespace quillomar::app {

/// What the dialog holds in which a person chooses the password for this computer.
class PermanentPasswordDialog : public QWidget {
    Q_OBJECT
 public:
    /// The future has nothing when it is given up.
    static QFuture<std::optional<QString>> open(QWidget* context);

 private:
    PermanentPasswordDialog();
    void submit();

    PasswordField* const password_;
    PasswordField* const again_;
};

}  // namespace quillomar::app
