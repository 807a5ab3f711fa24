#pragma once

#include <QWidget>

#include "app/core/settings/relay_nodes.h"

namespace quillomar::app {

/// Shows a relay. The one in use is marked.
class RelayNodeRow : public QWidget {
    Q_OBJECT
 public:
    RelayNodeRow(const RelayNode& node, bool selected);

 protected:
    void paintEvent(QPaintEvent* event) override;

 private:
    const bool selected_;
};

}  // namespace quillomar::app
