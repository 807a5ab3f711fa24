#pragma once

#include "app/core/account/account_session_manager.h"
#include "app/ui/controls/label.h"
#include "app/ui/controls/status.h"

namespace quillomar::app {

/// The bar above the home page. Shows the signed-in user.
class HomeTopBar : public QWidget {
    Q_OBJECT
 public:
    explicit HomeTopBar(const AccountSessionManager& account);

 protected:
    void paintEvent(QPaintEvent* event) override;

 private:
    void refresh();

    const AccountSessionManager& account_;
    Label* const identity_;
    StatusDot* const signed_in_;
};

}  // namespace quillomar::app
