#pragma once

#include <QWidget>
#include <vector>

#include "app/core/session/session_registry.h"

namespace quillomar::app {

/// The rows of the menu by which people go from one open session to another: one a tab, in their order, named
/// session-entry-0 and so on. One that is chosen closes the popover that it lies in with the tab's index.
std::vector<QWidget*> build_session_switcher_entries(const SessionRegistry& sessions);

}  // namespace quillomar::app
