#pragma once

#include <QStringList>

#include "app/ui/controls/containers.h"

namespace quillomar::app {

/// The computers that were reached from the connect page, newest first. The list isn't saved.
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
