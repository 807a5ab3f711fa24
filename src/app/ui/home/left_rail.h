#pragma once

#include "app/core/app/app.h"
#include "app/ui/controls/bars.h"

namespace quillomar::app {

enum class LeftRailDest { Connect, Home };

/// The links to all other pages, at the left edge of the first page. The first page is Home if a user is
/// signed in, otherwise Connect.
class LeftRail : public SideRail {
    Q_OBJECT
 public:
    LeftRail(App& app, LeftRailDest selected);

 private:
    static std::vector<LayoutItem> upper(App& app, LeftRailDest selected);
    static std::vector<LayoutItem> lower(App& app, LeftRailDest selected);
};

}  // namespace quillomar::app
