#pragma once

#include <QFuture>
#include <QObject>
#include <optional>

#include "app/core/common/library.h"
#include "app/core/session/live_session.h"

namespace quillomar::app {

/// Provides the network path over which a session reaches its host, from the client library's diagnostic
/// events.
class SessionPath : public QObject {
    Q_OBJECT
 public:
    SessionPath(Library& library, const LiveSession& session);

    /// Returns a name such as "direct" or "relay", or std::nullopt if it isn't known.
    const std::optional<QString>& name() const { return name_; }

 private:
    QFuture<void> read();

    Library& library_;
    std::optional<QString> name_;
};

/// Returns the network path of the latest connection. `events` is the library's list of diagnostic events,
/// the oldest first.
std::optional<QString> read_connection_path(std::string_view events);

}  // namespace quillomar::app
