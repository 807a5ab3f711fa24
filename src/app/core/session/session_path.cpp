#include "app/core/session/session_path.h"

#include <ranges>

#include "app/core/common/connect_diagnostics.h"
#include "app/core/common/coroutine.h"
#include "client/bridge/calls.h"

namespace quillomar::app {

SessionPath::SessionPath(Library& library, const LiveSession& session) : library_(library) {
    connect(&session, &LiveSession::renewed, this, &SessionPath::read);
    read();
}

/// Call immediately after a connection, because the latest event belongs to the most recent one.
QFuture<void> SessionPath::read() {
    name_.reset();
    const auto events = co_await library_.ask<call::connection_diagnostics_snapshot_json>();
    if (events) name_ = read_connection_path(*events);
}

std::optional<QString> read_connection_path(std::string_view events) {
    const auto entries = diagnostics_since(events, 0).value_or(std::vector<DiagnosticsEntry>());
    for (const DiagnosticsEntry& entry : std::views::reverse(entries)) {
        if (entry.event != "connect_success") continue;
        const auto path = entry.fields.find("connection_path");
        return path == entry.fields.end() ? std::nullopt
                                          : std::optional(QString::fromStdString(path->second));
    }
    return std::nullopt;
}

}  // namespace quillomar::app
