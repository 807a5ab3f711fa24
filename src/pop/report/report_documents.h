#pragma once

#include "base/json_record.h"
#include "pop/reporter_port.h"

/// The JSON documents for the reporting API.
namespace quillomar::pop {

/// Identifies this relay in reports.
struct ReportingRelay {
    std::string pop_id;
    std::string pop_region;
};

std::string session_document(const SessionOpened& event, const ReportingRelay& relay);
std::string session_document(const SessionClosed& event, const ReportingRelay& relay);
/// `load1` is the average load of the last minute, `drops` the number of lost reports.
std::string heartbeat_document(const Heartbeat& heartbeat, std::uint64_t drops, std::optional<double> load1);

/// The API's result for one session event.
struct SessionResult {
    enum class Status { Ok, Error, Rejected, Malformed };
    std::string session_key;
    Status status = Status::Ok;
    JSON_RECORD(SessionResult, session_key, status)
};
constexpr auto json_texts(SessionResult::Status) {
    using enum SessionResult::Status;
    return std::to_array<base::JsonText<SessionResult::Status>>(
        {{"ok", Ok}, {"error", Error}, {"rejected", Rejected}, {"malformed", Malformed}});
}
struct SessionResults {
    std::vector<SessionResult> results;
    JSON_RECORD(SessionResults, results)
};

}  // namespace quillomar::pop
