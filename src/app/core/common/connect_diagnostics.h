#pragma once

#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

/// What the client library tells of its work to connect: a list in JSON.
namespace quillomar::app {

struct DiagnosticsEntry {
    std::uint64_t timestamp_us = 0;
    std::string step;
    std::string event;
    std::map<std::string, std::string> fields;
};
/// The entries from that time on; nothing when the list can't be read.
std::optional<std::vector<DiagnosticsEntry>> diagnostics_since(std::string_view snapshot,
                                                               std::uint64_t since_us);

/// The newest of them in one line, for the log.
std::string connect_trace(std::string_view snapshot, std::uint64_t since_us);

}  // namespace quillomar::app
