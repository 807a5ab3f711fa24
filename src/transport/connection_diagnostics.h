#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace quillomar::transport {

/// Records the last 256 steps of all connections and sessions of this process, for the user interface and, if
/// enabled, for a file. Values are truncated and reduced to harmless characters. Never pass secrets.
///
/// These functions are thread-safe and can't fail.

struct ConnectionDiagnosticField {
    std::string_view name;
    std::string value;
};
using ConnectionDiagnosticFields = std::vector<ConnectionDiagnosticField>;

/// Records an event. `step` is the stage of the connection, such as "[04]".
void diagnostic_event(std::string_view step, std::string_view event,
                      const ConnectionDiagnosticFields& fields = {});

/// Records what the user interface knows about the connection.
void record_connection_diagnostic_context(const ConnectionDiagnosticFields& fields);

/// Returns all events as a JSON array, oldest first.
std::string connection_diagnostics_snapshot_json();

/// Appends all events to quillomar-connect-diag.jsonl, if the file quillomar-connect-debug exists in the same
/// folder.
void maybe_dump_connect_diagnostics(std::string_view outcome);

}  // namespace quillomar::transport
