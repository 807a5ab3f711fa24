#pragma once

#include <QWidget>
#include <vector>

#include "app/core/session/session_registry.h"

namespace quillomar::app {

/// Creates the rows of the menu for switching between open sessions. There is one per tab, in the same order,
/// named session-entry-0 and so on. Pressing a row closes the popover around it with the index of the tab.
std::vector<QWidget*> build_session_switcher_entries(const SessionRegistry& sessions);

}  // namespace quillomar::app
