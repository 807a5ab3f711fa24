#pragma once

#include "app/core/app/app.h"
#include "app/ui/controls/common_widgets.h"
#include "app/ui/controls/copy_button.h"
#include "app/ui/controls/icon_button.h"
#include "app/ui/controls/status.h"

namespace quillomar::app {

/// Shows the name and the ids of this computer. For the page that is shown while no user is signed in.
class HostIdentityPanel : public QWidget {
    Q_OBJECT
 public:
    explicit HostIdentityPanel(App& app);

 private:
    void refresh();
    void show_access_id();
    void show_technical_id();

    App& app_;
    Label* const access_state_;
    DisplayIdText* const access_id_;
    CopyIconButton* const copy_access_id_;
    QWidget* const allowed_row_;  ///< visible while remote control is allowed
    StatusDot* const password_dot_;
    Label* const password_state_;
    IconButton* const advanced_;
    Label* const technical_state_;
    CopyableValueRow* const technical_id_;
    QWidget* const technical_row_;
    bool advanced_open_ = false;
};

}  // namespace quillomar::app
