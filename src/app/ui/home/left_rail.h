#pragma once

#include "app/core/app/app.h"
#include "app/ui/controls/bars.h"

namespace quillomar::app {

enum class LeftRailDest { Connect, Home };

/// The way to all other pages, at the left of the first one: of Home when somebody is signed in, else of
/// Connect.
class LeftRail : public SideRail {
    Q_OBJECT
 public:
    LeftRail(App& app, LeftRailDest selected);

 private:
    static std::vector<Item> upper(App& app, LeftRailDest selected);
    static std::vector<Item> lower(App& app, LeftRailDest selected);
};

}  // namespace quillomar::app
