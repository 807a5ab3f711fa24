#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace quillomar::transport {

/// The last 256 steps of all connections and sessions of this process, for the user interface and, when the
/// operator asks for it, for a file. Values are cut short and reduced to harmless characters; secrets never
/// get here.
///
/// Recording can't fail. Any thread may call any of these.

struct ConnectionDiagnosticField {
    std::string_view name;
    std::string value;
};
using ConnectionDiagnosticFields = std::vector<ConnectionDiagnosticField>;

/// `step` is the stage of the connection, such as "[04]".
void diagnostic_event(std::string_view step, std::string_view event,
                      const ConnectionDiagnosticFields& fields = {});

/// What the user interface knows about the connection.
void record_connection_diagnostic_context(const ConnectionDiagnosticFields& fields);

/// All events in a JSON array, oldest first.
std::string connection_diagnostics_snapshot_json();

/// Appends all events to quillomar-connect-diag.jsonl, when a quillomar-connect-debug lies beside it.
void maybe_dump_connect_diagnostics(std::string_view outcome);

}  // namespace quillomar::transport
