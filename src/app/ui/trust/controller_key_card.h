#pragma once

#include "app/core/trust/trust_center.h"
#include "app/ui/trust/trust_widgets.h"

namespace quillomar::app {

/// Shows the public information about this device's controller key.
class ControllerKeyCard : public QWidget {
    Q_OBJECT
 public:
    ControllerKeyCard();

    void show_key(const bridge::ControllerKeySummary& key);

 private:
    Label* const id_;
    CopyableText* const fingerprint_;
};

}  // namespace quillomar::app
