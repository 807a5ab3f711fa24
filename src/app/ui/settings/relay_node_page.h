#pragma once

#include "app/core/settings/relay_nodes.h"
#include "app/ui/controls/common_widgets.h"
#include "app/ui/settings/settings_row.h"

namespace quillomar::app {

/// The section of the settings that lists the relays.
class RelayNodePage : public QWidget {
    Q_OBJECT
 public:
    explicit RelayNodePage(RelayNodes& relays);

 private:
    void refresh();
    void show_nodes();

    RelayNodes& relays_;
    IconView* const chevron_;
    SettingsRow* const head_;
    QVBoxLayout* const nodes_;
    QWidget* const body_;
};

}  // namespace quillomar::app
