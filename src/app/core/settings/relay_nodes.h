#pragma once

#include <QFuture>
#include <QObject>
#include <optional>
#include <vector>

#include "app/core/common/library.h"

namespace quillomar::app {

struct RelayNode {
    QString region;
    QString address;
    bool available = false;
};

/// The relays that the client library can use to reach hosts. It selects the nearest one on its own.
class RelayNodes : public QObject {
    Q_OBJECT
 public:
    explicit RelayNodes(Library& library) : library_(library) {}

    const std::vector<RelayNode>& nodes() const { return nodes_; }
    /// Returns the region of the relay in use, if the library reports it.
    const std::optional<QString>& current_region() const { return current_region_; }
    bool loading() const { return loading_; }

    /// Keeps the previous list if the library doesn't answer.
    QFuture<void> refresh_relay_nodes();

 Q_SIGNALS:
    void changed();

 private:
    Library& library_;
    std::vector<RelayNode> nodes_;
    std::optional<QString> current_region_;
    bool loading_ = false;
};

}  // namespace quillomar::app
