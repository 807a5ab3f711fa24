#pragma once

#include "app/core/session/remote_session.h"
#include "app/core/session/resolution_offers.h"
#include "app/ui/controls/pressable.h"

namespace quillomar::app {

/// Lets the user change the resolution of the remote display, and shows whether that has worked.
class ResolutionPicker : public QWidget {
    Q_OBJECT
 public:
    explicit ResolutionPicker(RemoteSession& session);

    void set_compact(bool compact);

 private:
    class Face;
    class Badge;
    void refresh();
    QFuture<void> open();

    RemoteSession& session_;
    Face* const face_;
    Badge* const badge_;
    std::vector<ResolutionOffer> offers_;
};

}  // namespace quillomar::app
