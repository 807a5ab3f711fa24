#pragma once

#include <QWidget>

#include "app/core/app/app.h"

namespace quillomar::app {

/// Where whoever is signed out signs in, beside a card that tells what the account is for.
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
