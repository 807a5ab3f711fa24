#pragma once

#include "app/ui/trust/trust_parts.h"
#include "client/bridge/trust_records.h"

namespace quillomar::app {

/// This device's controller key: what of it may be known.
class ControllerKeyCard : public QWidget {
    Q_OBJECT
 public:
    ControllerKeyCard();

    void show_key(const client::bridge::ControllerKeySummary& key);

 private:
    Label* const id_;
    Label* const backend_;
    CopyableText* const fingerprint_;
};

}  // namespace quillomar::app
