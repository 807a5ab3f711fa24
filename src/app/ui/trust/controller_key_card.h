#pragma once

#include "app/core/trust/trust_center.h"
#include "app/ui/trust/trust_parts.h"

namespace quillomar::app {

/// This device's controller key: what of it may be known.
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
