#pragma once

#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

/// Reads the client library's diagnostic events about its connections, a JSON list.
namespace quillomar::app {

struct DiagnosticsEntry {
    std::uint64_t timestamp_us = 0;
    std::string step;
    std::string event;
    std::map<std::string, std::string> fields;
};
/// Returns the events since `since_us`, or std::nullopt if the list is invalid.
std::optional<std::vector<DiagnosticsEntry>> diagnostics_since(std::string_view snapshot,
                                                               std::uint64_t since_us);

/// Returns the latest of these events on one line, for the log.
std::string connect_trace(std::string_view snapshot, std::uint64_t since_us);

}  // namespace quillomar::app
