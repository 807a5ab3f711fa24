#pragma once

#include "app/core/account/account_session_manager.h"
#include "app/ui/controls/label.h"

namespace quillomar::app {

/// Shows the signed-in user.
class AccountCard : public QWidget {
    Q_OBJECT
 public:
    explicit AccountCard(AccountSessionManager& account);

 protected:
    void changeEvent(QEvent* event) override;

 private:
    void refresh();

    AccountSessionManager& account_;
    Label* const title_;
    Label* const subtitle_;
};

}  // namespace quillomar::app
