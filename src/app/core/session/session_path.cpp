#include "app/core/session/session_path.h"

#include <QJsonArray>
#include <QJsonDocument>
#include <QJsonObject>

#include "app/core/common/coroutine.h"
#include "app/core/session/remote_session.h"
#include "client/bridge/calls.h"

namespace quillomar::app {

SessionPath::SessionPath(Library& library, const RemoteSession& session) : library_(library) {
    connect(&session, &RemoteSession::renewed, this, &SessionPath::read);
    read();
}

/// At once: after the next connection the newest event tells of that one.
QFuture<void> SessionPath::read() {
    name_.reset();
    const auto events = co_await library_.ask<call::connection_diagnostics_snapshot_json>();
    if (events) name_ = read_connection_path(*events);
}

std::optional<QString> read_connection_path(const std::string& events) {
    const QJsonArray all = QJsonDocument::fromJson(QByteArray::fromStdString(events)).array();
    for (auto next = all.end(); next != all.begin();) {
        const QJsonObject event = (--next)->toObject();
        if (event["event"] != "connect_success") continue;
        for (const QJsonValue field : event["fields"].toArray())
            if (field["name"] == "connection_path" && field["value"].isString())
                return field["value"].toString();
        return std::nullopt;
    }
    return std::nullopt;
}

}  // namespace quillomar::app
