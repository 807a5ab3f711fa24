#pragma once

#include <QWidget>

#include "app/core/app/app.h"

namespace quillomar::app {

/// Lets a signed-out user sign in. A card next to the sign-in panel explains what the account is for.
class AccountConsolePage : public QWidget {
    Q_OBJECT
 public:
    explicit AccountConsolePage(App& app);

 protected:
    void resizeEvent(QResizeEvent* event) override;

 private:
    QWidget* const wide_card_;
    QWidget* const narrow_card_;
};

}  // namespace quillomar::app
