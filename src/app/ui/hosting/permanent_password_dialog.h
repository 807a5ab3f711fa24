#pragma once

#include <optional>

#include "app/ui/controls/text_field.h"

namespace quillomar::app {

/// The content of the dialog in which the user chooses this computer's permanent password.
class PermanentPasswordDialog : public QWidget {
    Q_OBJECT
 public:
    /// Returns std::nullopt if the user cancels.
    static QFuture<std::optional<QString>> open(QWidget* context);

 private:
    PermanentPasswordDialog();
    void submit();

    PasswordField* const password_;
    PasswordField* const again_;
};

}  // namespace quillomar::app
