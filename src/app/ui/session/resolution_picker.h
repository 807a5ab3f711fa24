#pragma once

#include "app/core/session/remote_session.h"
#include "app/core/session/resolution_offers.h"
#include "app/ui/controls/clickable_widget.h"

namespace quillomar::app {

/// Lets the user change the resolution of the remote display, and shows whether that has worked.
class ResolutionPicker : public QWidget {
    Q_OBJECT
 public:
    explicit ResolutionPicker(RemoteSession& session);

    void set_compact(bool compact);

 private:
    class ModeButton;
    class Badge;
    void refresh();
    QFuture<void> open();

    RemoteSession& session_;
    ModeButton* const mode_button_;
    Badge* const badge_;
    std::vector<ResolutionOffer> offers_;
};

}  // namespace quillomar::app
