#pragma once

#include <QFuture>
#include <QObject>
#include <optional>

#include "app/core/common/library.h"
#include "app/core/session/live_session.h"

namespace quillomar::app {

/// By which way a session reaches its host, as the client library has noted it when it connected.
class SessionPath : public QObject {
    Q_OBJECT
 public:
    SessionPath(Library& library, const LiveSession& session);

    /// Such as "direct" or "relay"; nothing when that isn't known.
    const std::optional<QString>& name() const { return name_; }

 private:
    QFuture<void> read();

    Library& library_;
    std::optional<QString> name_;
};

/// The way of the newest connection in the library's list of diagnostic events, which runs oldest first.
std::optional<QString> read_connection_path(std::string_view events);

}  // namespace quillomar::app
