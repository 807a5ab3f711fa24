#pragma once

#include <QStringList>

#include "app/ui/controls/containers.h"

namespace quillomar::app {

/// The computers that were reached from the connect page, the newest first. It forgets them with the page.
class RecentTargets : public GroupedSection {
    Q_OBJECT
 public:
    RecentTargets();

    void add_recent_target(const QString& target);

 private:
    void refresh();

    QStringList targets_;
};

}  // namespace quillomar::app
